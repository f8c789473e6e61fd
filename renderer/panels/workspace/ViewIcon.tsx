/*
 * Draws the icon that `workspaceViews` gives a view.
 */
import type { RightPaneView } from '../../shell/state/shell-state.ts';
import { workspaceViews } from './views.ts';

export function ViewIcon({ view }: { view: RightPaneView }) {
  // The capital matters: JSX takes a lowercase tag for an HTML element.
  const { icon: Sign } = workspaceViews[view];
  return <Sign />;
}
