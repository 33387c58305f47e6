// Functions of COsXml that forward the call to COsXmlImpl.

#include "os/document/os_cosxml.h"

#include <cstring>

#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmlimpl.h"

static size_t GetLengthOrZero(const char* a_text) { return a_text == nullptr ? 0 : strlen(a_text); }

COsXml::COsXml() : m_impl(OS_NEW(COsXmlImpl, this)) {}
COsXml::~COsXml() = default;

EOSSTS COsXml::DocumentLoad(const char* a_text)
{
    return DocumentLoad(a_text, GetLengthOrZero(a_text));
}
EOSSTS COsXml::DocumentLoad(const char* a_text, size_t a_length)
{
    return OsCallImpl(m_impl, &COsXmlImpl::Load, a_text, a_length);
}
void COsXml::DocumentFree() { OsCallImpl(m_impl, &COsXmlImpl::Free); }
EOSXMLSTATE COsXml::DocumentGetState() const { return OsCallImpl(m_impl, &COsXmlImpl::GetState); }
void COsXml::DocumentSetStateSkip() { OsCallImpl(m_impl, &COsXmlImpl::SetStateSkip); }
int COsXml::GetAtomsInuse() const { return OsCallImpl(m_impl, &COsXmlImpl::GetAtomsInuse); }
int COsXml::SetAtomIncrement(int a_count)
{
    return OsCallImpl(m_impl, &COsXmlImpl::SetAtomIncrement, a_count);
}
int COsXml::SetDispatchAtomIncrement(int a_count)
{
    return OsCallImpl(m_impl, &COsXmlImpl::SetDispatchAtomIncrement, a_count);
}

EOSSTS COsXml::NodeRewind() { return OsCallImpl(m_impl, &COsXmlImpl::Rewind); }
EOSSTS COsXml::NodeChild() { return OsCallImpl(m_impl, &COsXmlImpl::Child); }
EOSSTS COsXml::NodeSibling() { return OsCallImpl(m_impl, &COsXmlImpl::NextSibling); }
EOSSTS COsXml::NodePush() { return OsCallImpl(m_impl, &COsXmlImpl::Push); }
EOSSTS COsXml::NodePop() { return OsCallImpl(m_impl, &COsXmlImpl::Pop); }
int COsXml::NodeGetDepth() const { return OsCallImplOr(-1, m_impl, &COsXmlImpl::GetDepth); }
EOSSTS COsXml::NodeGetName(char* a_buffer, int a_size) const
{
    return OsCallImpl(m_impl, &COsXmlImpl::GetName, a_buffer, a_size);
}
EOSSTS COsXml::NodeGetContent(char* a_buffer, int a_size, bool a_keepCdata) const
{
    return OsCallImpl(m_impl, &COsXmlImpl::GetContent, a_buffer, a_size, a_keepCdata);
}
EOSSTS COsXml::NodeGetContentLocation(int* a_offset, int* a_length) const
{
    return OsCallImpl(m_impl, &COsXmlImpl::GetContentLocation, a_offset, a_length);
}
EOSSTS COsXml::NodeGetProperty(const char* a_name, char* a_buffer, int a_size) const
{
    return OsCallImpl(m_impl, &COsXmlImpl::GetProperty, a_name, a_buffer, a_size);
}
OsXmlProperty* COsXml::NodeGetProperty() const
{
    return OsCallImpl(m_impl, &COsXmlImpl::GetProperties);
}
EOSSTS COsXml::DocumentGetProperty(const char* a_name, char* a_buffer, int a_size) const
{
    return OsCallImpl(m_impl, &COsXmlImpl::GetDocumentProperty, a_name, a_buffer, a_size);
}
OsXmlProperty* COsXml::DocumentGetProperty() const
{
    return OsCallImpl(m_impl, &COsXmlImpl::GetDocumentProperties);
}
int COsXml::GetTaskPropertyLong(const char* a_name, int a_atom) const
{
    return OsCallImplOr(-999, m_impl, &COsXmlImpl::GetTaskPropertyLong, a_name, a_atom);
}
OsXmlNode COsXml::NodeGet() const { return OsCallImpl(m_impl, &COsXmlImpl::GetNode); }

EOSSTS COsXml::DispatchAddObject(const char* a_objectName, const char* a_className, void* a_object)
{
    return OsCallImpl(m_impl, &COsXmlImpl::AddObject, a_objectName, a_className, a_object);
}
EOSSTS COsXml::DispatchLoad(const char* a_template)
{
    return DispatchLoad(a_template, GetLengthOrZero(a_template));
}
EOSSTS COsXml::DispatchLoad(const char* a_template, size_t a_length)
{
    return DispatchLoad(a_template, a_length, COsCfg::GetHmodule());
}
EOSSTS COsXml::DispatchLoad(const char* a_template, void* a_module)
{
    return DispatchLoad(a_template, GetLengthOrZero(a_template), a_module);
}
EOSSTS COsXml::DispatchLoad(const char* a_template, size_t a_length, void* a_module)
{
    return OsCallImpl(m_impl, &COsXmlImpl::LoadTemplate, a_template, a_length, a_module);
}
EOSSTS COsXml::Dispatch(void* a_argument)
{
    return OsCallImpl(m_impl, &COsXmlImpl::Dispatch, a_argument);
}
EOSSTS COsXml::DocumentLoadAndDispatch(const char* a_text, void* a_argument)
{
    return DocumentLoadAndDispatch(a_text, GetLengthOrZero(a_text), a_argument);
}
EOSSTS COsXml::DocumentLoadAndDispatch(const char* a_text, size_t a_length, void* a_argument)
{
    return OsCallImpl(m_impl, &COsXmlImpl::LoadAndDispatch, a_text, a_length, a_argument);
}
EOSSTS COsXml::DispatchFree() { return OsCallImpl(m_impl, &COsXmlImpl::FreeTemplate); }
