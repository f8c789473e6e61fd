/** One step of a task's controlled browser. An empty task id is meant for whatever task the window shows. */
export interface ControlledBrowserState {
  taskId: string;
  url: string;
  title: string;
  action: 'open' | 'inspect' | 'click' | 'type' | 'close';
  phase?: 'opening' | 'reading' | 'moving' | 'pressing' | 'typing' | 'complete' | 'closed';
  cursor?: { x: number; y: number };
  targetLabel?: string;
  detail?: string;
}

/** A position in a web page's viewport, in its own pixels. */
export interface PagePoint {
  x: number;
  y: number;
}

export interface PageSize {
  width: number;
  height: number;
}

/** A question that a web page has asked and that holds it until it is answered. */
export interface PageDialog {
  id: number;
  type: 'alert' | 'confirm' | 'prompt' | 'beforeunload';
  /** Of the frame that asks. */
  host: string;
  message: string;
  defaultText: string;
}

export interface PageStatus {
  /** Empty until the page is sent somewhere. */
  url: string;
  title: string;
  loading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  dialog?: PageDialog;
}

/** One picture of a web page, with the size of the viewport that it shows. */
export interface PageFrame extends PageSize {
  jpegBase64: string;
}

export type PageEvent =
  | { kind: 'status'; status: PageStatus }
  | { kind: 'load-failed'; description: string }
  | { kind: 'notice'; text: string; isFailure: boolean }
  /** The page has copied a text upon the user's click or key. */
  | { kind: 'copied'; text: string }
  | { kind: 'closed' };

/** A panel's hold on a web page. Two views may hold the same page. */
export interface BrowserView {
  viewId: number;
  /** Only the main window gets the page that it shares with a task's agent. */
  isTaskPage: boolean;
  status: PageStatus;
}

export type BrowserViewEvent = { viewId: number } & (PageEvent | { kind: 'frame'; frame: PageFrame });

export const PAGE_MOVES = ['back', 'forward', 'reload'] as const;
export type PageMove = (typeof PAGE_MOVES)[number];

export const PAGE_EDITS = ['undo', 'redo', 'deleteBackward', 'selectAll'] as const;
export const KEY_MODIFIERS = { alt: 1, control: 2, meta: 4, shift: 8 } as const;

/** `modifiers` is a sum of `KEY_MODIFIERS`. */
export type PageInput =
  | ({ kind: 'move'; isPressed?: boolean; modifiers?: number } & PagePoint)
  | ({ kind: 'press' | 'release'; clickCount: number; modifiers?: number } & PagePoint)
  | ({ kind: 'wheel'; deltaX: number; deltaY: number; modifiers?: number } & PagePoint)
  | { kind: 'key-down' | 'key-up'; key: string; code: string; keyCode: number; text?: string; modifiers?: number }
  /** `composition` is what an input method shows before its text is final. */
  | { kind: 'text' | 'composition'; text: string }
  | { kind: 'edit'; command: (typeof PAGE_EDITS)[number] };

/** What lies under the pointer, and what is selected. */
export interface PageProbe {
  cursor: string;
  link: string;
  isEditable: boolean;
  selection: string;
  canUndo: boolean;
  canRedo: boolean;
}
