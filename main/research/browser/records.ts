import type { ControlledBrowserState } from '../../../contracts/browser.ts';

export interface BrowserElement {
  /** "r", the number of the reading, "-", and the element's place in it. */
  id: string;
  tag: string;
  role: string;
  label: string;
  href?: string;
  inputType?: string;
  disabled: boolean;
}

/** One reading of a page. */
export interface BrowserSnapshot {
  url: string;
  title: string;
  text: string;
  truncated: boolean;
  elements: BrowserElement[];
  /** Present when the page demands a check that only a person may solve. */
  challenge?: { kind: 'captcha'; requiresUserAction: true; message: string };
}

export interface BrowserActionResult {
  action: Exclude<ControlledBrowserState['action'], 'close'>;
  detail: string;
  snapshot: BrowserSnapshot;
}

export interface BrowserCloseResult {
  action: 'close';
  detail: string;
}
