/*
 * Shows which instruction files were loaded for a project and the text of the one selected. The
 * tab itself only chooses between the loading notice and the record it is given; after a failed
 * first load it shows neither. The selection lives in `InstructionSources` and starts again at the
 * first source whenever that is mounted.
 */
import '../extensions/extensions.css';

import { FileTextIcon } from '@phosphor-icons/react';
import { useState } from 'react';
import type { ProjectInstructionSource, ProjectInstructions } from '../../../contracts/extensions.ts';
import { Notice, SettingGroup } from '../pieces/pieces.ts';

const scopeLabels: Record<ProjectInstructionSource['scope'], string> = { global: '全局', project: '项目' };

/**
 * Splits on both kinds of slash, so `C:\work\farm\AGENTS.md` and `/work/farm/AGENTS.md` both
 * become `farm/AGENTS.md`. The full path appears above the text.
 */
const shortPath = (path: string) => path.split(/[\\/]/).slice(-2).join('/');

function NoInstructions() {
  return (
    <div className="empty">
      <FileTextIcon weight="light" />
      <h2>当前没有 AGENTS.md</h2>
      <p>
        可在项目根目录创建 <code>AGENTS.md</code>，或用更具体的 <code>AGENTS.override.md</code> 覆盖当前目录规则。
      </p>
      <p className="hint">每次运行都会重新发现，不需要清理缓存。</p>
    </div>
  );
}

function InstructionSources({
  record: { sources, totalBytes, maximumBytes, truncated },
}: {
  record: ProjectInstructions;
}) {
  const [shownIndex, setShownIndex] = useState(0);
  // An empty list has no element 0, so this one lookup covers both a project without instructions
  // and an index beyond the end.
  const shown = sources[shownIndex];
  if (!shown) return <NoInstructions />;
  // The used size keeps one decimal and the limit is rounded: 1536 of 32768 bytes reads as 1.5 KiB
  // / 32 KiB.
  return (
    <SettingGroup
      title={`已加载 ${sources.length} 个指令源`}
      hint="全局 → 项目根目录 → 当前工作目录，越靠后优先级越高"
      action={
        <span className="aside">
          {(totalBytes / 1024).toFixed(1)} KiB / {Math.round(maximumBytes / 1024)} KiB
        </span>
      }
    >
      <div className="instruction-sources">
        {sources.map((source, index) => (
          <button
            key={`${source.scope} ${source.path}`}
            type="button"
            className="row"
            aria-current={index === shownIndex || undefined}
            onClick={() => setShownIndex(index)}
          >
            <span className="aside">{scopeLabels[source.scope]}</span>
            <span className="label">{shortPath(source.path)}</span>
            <span className="aside">
              {source.bytes} B{source.truncated && ' · 已截断'}
            </span>
          </button>
        ))}
      </div>
      <header className="instruction-path hint">
        <span>{shown.path}</span>
        <span className="aside">本轮只读加载 · 不缓存</span>
      </header>
      <pre className="code extension-text">{shown.content}</pre>
      {truncated && <Notice tone="caution">组合指令达到 32 KiB 上限，后续内容未加载。</Notice>}
    </SettingGroup>
  );
}

export function ProjectInstructionsTab({ record, loading }: { record?: ProjectInstructions; loading: boolean }) {
  return (
    <div className="extensions">
      {loading && <Notice tone="busy">正在按层级加载 AGENTS.md…</Notice>}
      {record && <InstructionSources record={record} />}
    </div>
  );
}
