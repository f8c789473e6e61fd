// What panels and settings sections have in common beyond the kit.

import './pieces.css';

export * from './ConfirmDialog.tsx';
export * from './DiffView.tsx';
export * from './date-time.ts';
export * from './Facts.tsx';
export * from './Notice.tsx';
export * from './SearchField.tsx';
export * from './SettingRows.tsx';
export * from './TabStrip.tsx';
export * from './Tabs.tsx';
export * from './use-escape.ts';
export * from './use-loaded.ts';
export * from './use-ordered-saves.ts';
export * from './use-slices.ts';
export * from './use-workspace-paths.ts';
