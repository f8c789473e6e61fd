import { diffJson } from '../../contracts/json-patch.ts';
import type { MainMessage } from '../../contracts/wire.ts';
import type { AppWindow, Outgoing } from './app-window.ts';

export interface Revision {
  /** Events of one series resemble each other, as the snapshots of a run do. */
  series: string;
  isLast: boolean;
}

/** Sends a document that holds a series' previous event only the difference to it, and any other the whole event. */
export class EventSeries {
  /** A document is known by the signal of its end. */
  private readonly latest = new Map<string, { payload: unknown; holders: Set<AbortSignal> }>();

  constructor(private readonly pack: (message: MainMessage) => Outgoing) {}

  /** The payload is kept for the next comparison, so the caller must not change it afterwards. */
  send(windows: AppWindow[], name: string, payload: unknown, { series, isLast }: Revision): void {
    const previous = this.latest.get(series);
    const head = { name, series, isLast };
    let whole: Outgoing | undefined;
    let difference: Outgoing | undefined;
    for (const window of windows) {
      window.deliver(
        previous?.holders.has(window.documentEnded)
          ? (difference ??= this.pack({ kind: 'revision', ...head, patch: diffJson(previous.payload, payload) }))
          : (whole ??= this.pack({ kind: 'revision', ...head, patch: { value: payload } })),
      );
    }
    if (isLast) this.latest.delete(series);
    else this.latest.set(series, { payload, holders: new Set(windows.map((window) => window.documentEnded)) });
  }
}
