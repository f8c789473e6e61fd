import { Notice } from '../pieces/pieces.ts';
import { MAX_PREVIEW_CHARACTERS } from './preview-text.ts';

/** Stands below a text of which only the beginning is shown. */
export function CutNotice({ content }: { content: string }) {
  return (
    <Notice tone="caution">
      {content.length > MAX_PREVIEW_CHARACTERS && '为保持界面流畅，预览已在 200,000 字符处截断'}
    </Notice>
  );
}
