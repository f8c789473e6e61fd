/*
 * Stands in for a file that has no inline view: an explanation, three facts about the file and two
 * buttons. The buttons only call back, so whoever renders the panel decides how a file is opened
 * or located.
 */
import { FileIcon, GlobeHemisphereEastIcon } from '@phosphor-icons/react';
import type { BinaryPreview as BinaryFile } from '../../../contracts/workspace.ts';
import { EmptyState, fileManagerLabel, formatFileSize, TextButton } from '../../kit/kit.ts';
import { Facts, formatDateTime } from '../pieces/pieces.ts';
import { gisFileExtensions } from './file-tables.ts';
import { extensionLabel } from './preview-text.ts';

const spatialData = {
  icon: GlobeHemisphereEastIcon,
  title: '空间数据需要 GIS 引擎',
  text: '文件已安全识别，但当前内嵌预览不会臆测坐标系、波段或空间范围。请使用 QGIS、ArcGIS Pro 或对应专业工具继续检查。',
};
const otherData = { icon: FileIcon, title: '需要专业应用打开', text: '此文件暂不支持内嵌预览。' };

export interface FileActions {
  onOpen: () => void;
  onReveal: () => void;
}

export function BinaryPreview({ preview, onOpen, onReveal }: { preview: BinaryFile } & FileActions) {
  // The extension is lower-cased because the set holds lower-case entries with their dot: '.TIF'
  // becomes '.tif' and gets the spatial words, while '.zip' gets the general ones. A non-empty
  // message of the preview later replaces the text but leaves icon and title.
  const words = gisFileExtensions.has(preview.extension.toLowerCase()) ? spatialData : otherData;
  return (
    <div className="workspace-body binary-preview">
      <EmptyState {...words} text={preview.message || words.text} />
      <Facts
        rows={[
          { label: '格式', value: extensionLabel(preview) || 'BINARY' },
          { label: '大小', value: formatFileSize(preview.size) },
          { label: '修改时间', value: formatDateTime(preview.modifiedAt) },
        ]}
      />
      <p className="add">
        <TextButton onClick={onOpen}>打开文件</TextButton>
        <TextButton className="quiet" onClick={onReveal}>
          在{fileManagerLabel}中定位
        </TextButton>
      </p>
    </div>
  );
}
