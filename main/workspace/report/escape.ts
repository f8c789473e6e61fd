/**
 * Escapes text for HTML in one pass, so inserted ampersands are not escaped again.
 */
const REFERENCES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

export function escapeTaskHtml(value: string | number | undefined): string {
  return String(value ?? '').replace(/[&<>"']/g, (character) => REFERENCES[character] ?? character);
}
