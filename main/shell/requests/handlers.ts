import type { Messages, Requests } from '../../../contracts/bridge.ts';
import type { JsonText } from '../../base/json-text.ts';
import type { AppWindow } from '../../desktop/desktop.ts';

type Handlers<Table extends Record<string, (...args: never[]) => unknown>> = {
  [Name in keyof Table]: (
    sender: AppWindow,
    ...args: Parameters<Table[Name]>
  ) => ReturnType<Table[Name]> | Promise<ReturnType<Table[Name]> | JsonText<ReturnType<Table[Name]>>>;
};

/** The types say what the application's own page sends. A handler still checks whatever it acts on. */
export type RequestHandlers = Handlers<Requests>;
export type MessageHandlers = Handlers<Messages>;

/** One family of requests: `return { … } satisfies SomeRequests`. */
export type SomeRequests = Partial<RequestHandlers>;
