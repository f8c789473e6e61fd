/** Whether the user is at this window: what happens in it now is seen, and needs no notice. */
export function hasUsersAttention(): boolean {
  return document.hasFocus() && !document.hidden;
}
