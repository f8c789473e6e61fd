// Loaded before the application: shifts the system's clock by the milliseconds that a file holds.

import { readFileSync } from 'node:fs';

const SystemDate = Date;
const now = () => SystemDate.now() + Number(readFileSync(process.env.CLOCK_SHIFT_FILE ?? '', 'utf8'));

globalThis.Date = new Proxy(SystemDate, {
  construct: (target, args, subclass) => Reflect.construct(target, args.length > 0 ? args : [now()], subclass),
  get: (target, key) => (key === 'now' ? now : Reflect.get(target, key)),
});
