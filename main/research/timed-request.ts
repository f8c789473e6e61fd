import { withinLimits } from '../base/time-limit.ts';

export type Fetch = (url: string, init: RequestInit) => Promise<Response>;

export interface TimedRequest extends Omit<RequestInit, 'signal'> {
  timeoutMs: number;
  signal?: AbortSignal;
}

/** One exchange, from its start to the end of `read`, under a time-out and the caller's signal. */
export function timedRequest<Result>(
  fetch: Fetch,
  url: string,
  { timeoutMs, signal, ...init }: TimedRequest,
  read: (response: Response) => Promise<Result>,
): Promise<Result> {
  const timeout = { ms: timeoutMs, message: 'The operation was aborted due to timeout' };
  return withinLimits({ signal, timeout }, async (ended) => read(await fetch(url, { ...init, signal: ended })));
}

/** The body of a successful answer. */
export async function successText(response: Response): Promise<string> {
  if (response.ok) return response.text();
  await response.body?.cancel();
  throw new Error(`HTTP ${response.status}`);
}

export async function successJson(response: Response): Promise<unknown> {
  return JSON.parse(await successText(response));
}
