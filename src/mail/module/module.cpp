#include "mail/module/functions.h"

extern "C" const mail::Functions tavrel_mail{
    .read = mail::read,
    .is_address = mail::is_address,
    .write = mail::write,
    .write_with_files = mail::write_with_files,
};
