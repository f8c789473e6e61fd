// How the page's bridge and the main process talk: JSON texts, through one binding in and one function out.

import type { JsonPatch } from './json-patch.ts';

export const APP_ADDRESS = 'https://app.quillfen.invalid/';
export const SEND_BINDING = '__quillfenSend';
export const RECEIVE_FUNCTION = '__quillfenReceive';
export const FILES_FUNCTION = '__quillfenFiles';

/** Channels of the bridge itself, beside those of the table in `bridge.ts`. */
export const BRIDGE_CHANNELS = {
  filePaths: 'bridge:file-paths',
  resized: 'bridge:resized',
  notificationClicked: 'bridge:notification-clicked',
} as const;

export interface PageMessage {
  /** Absent on a one-way message. */
  id?: number;
  channel: string;
  /** By position. A JSON list would turn an absent argument into null. */
  args: Record<number, unknown>;
}

export interface DesktopNotification {
  title: string;
  body: string;
  onlyWhenUnfocused?: boolean;
}

export type MainMessage =
  | { kind: 'answer'; id: number; value?: unknown }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'event'; name: string; payload: unknown }
  /** An event, as its difference to the previous one of its series. */
  | { kind: 'revision'; name: string; series: string; isLast: boolean; patch?: JsonPatch }
  | { kind: 'notification'; id: string; notification: DesktopNotification }
  /** Too large to evaluate: the page fetches the message in these deflated parts, and later ones wait for it. */
  | { kind: 'parcel'; parts: string[]; encoding: 'utf-8' | 'utf-16le' };
