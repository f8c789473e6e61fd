/**
 * Draws three empty elements for the style sheet, and names the state for screen readers.
 */
export function StreamingIndicator() {
  return (
    <span className="writing" role="status" aria-label="Quillfen 正在生成">
      <i />
      <i />
      <i />
    </span>
  );
}
