// What vendors load beside their libraries has nothing that a module calls.
