# ctest reads this file after it has listed the tests.
#
# These tests run a program that is called like the setup wizard. While a setup wizard is running,
# the library behaves differently, so no other test may run at the same time.
set_tests_properties(
    MonitorCaches.WaitWhileASetupWizardRuns
    SeveralPrograms.CanStartEndAndBeKilledAtAnyTime
    UsbHttp.CompletesAPairing
    PROPERTIES RUN_SERIAL TRUE)
