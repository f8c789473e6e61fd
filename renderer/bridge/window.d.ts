import type { DesktopBridge } from '../../contracts/bridge.ts';

declare global {
  interface Window {
    /** Absent when the page is opened outside the application. */
    quillfen?: DesktopBridge;
  }
}
