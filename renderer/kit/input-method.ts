/**
 * The Enter that accepts pinyin and the Escape that cancels it belong to the input method. Key code 229 decides
 * nothing: some input methods also report it for the first key after a composition.
 */
export function isComposing(event: KeyboardEvent | { nativeEvent: KeyboardEvent }): boolean {
  return ('nativeEvent' in event ? event.nativeEvent : event).isComposing;
}
