import { demoWorkspace } from './demo-workspace.ts';

/** Without the desktop, a sample project answers. */
export function workspaceRequests(): typeof demoWorkspace {
  return window.quillfen ?? demoWorkspace;
}
