// Slots that hold a value for each thread.

#pragma once

#include "core/object/KObject.h"

struct KTls;
using HKTls = KTls*;
using KTlsDestructor = void (*)(void* value);  // runs at the thread's end for a value that is not NULL

KResult KTlsAlloc(KTlsDestructor destructor, HKTls* phTls);
KResult KTlsAllocObject(HKTls* phTls);  // the values are objects, released at the thread's end
KResult KTlsFree(HKTls hTls);
KResult KTlsGetValue(HKTls hTls, void** ppValue);
KResult KTlsSetValue(HKTls hTls, void* value);
void* KTlsGetValueFast(HKTls hTls);  // unchecked
bool KTlsSetValueFast(HKTls hTls, void* value);
KResult KTlsGetObject(HKTls hTls, HKObject* phValue);
KResult KTlsSetObject(HKTls hTls, HKObject hObject);
