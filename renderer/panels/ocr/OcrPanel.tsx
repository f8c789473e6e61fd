/*
 * Shows the state of the local OCR engine, examples of what to ask the agent, and the files
 * recognised so far. One call of `checkOcr` supplies both the engine state and the results, so
 * they are refreshed together. The examples, formats and warnings are fixed text and appear
 * whatever the check says. The panel starts no recognition; its rows only open existing files.
 */
import './ocr.css';

import { FileTextIcon } from '@phosphor-icons/react';
import type { OcrLanguageData, OcrRuntimeSnapshot, WorkspaceEntry } from '../../../contracts/workspace.ts';
import { formatFileSize, formatRelativeTime } from '../../kit/kit.ts';
import type { ToolPanelProps } from '../../shell/surfaces.ts';
import { SettingGroup, useWorkspacePaths } from '../pieces/pieces.ts';
import { Caveat, ResultGroup, RuntimeCard, RuntimeCheck, StateIcon, useRuntimeCheck } from '../pieces/RuntimeCheck.tsx';
import { checkOcr } from './ocr-check.ts';

/**
 * Limits the rows, not the count: with 30 results the group is told 30 and shows 12. These are the
 * newest, because `checkOcr` has already sorted them.
 */
const MAX_SHOWN_RESULTS = 12;
const FORMATS = ['PDF', 'PNG', 'JPEG', 'WebP', 'BMP'];
const EXAMPLES = [
  '“识别这份土壤检测报告第 1–8 页，保留逐页核查记录”',
  '“提取图中的处理名称、SOC 数值与单位，关键数字标记待复核”',
  '“先读取 PDF 原生文本，只对扫描页做 OCR，输出到 ocr/”',
];
const NO_RESULTS = {
  title: '还没有识读成果',
  text: '识别完成后，正文、原文件哈希、逐页置信度和方法边界会一起保存在这里。',
};

/**
 * A missing model is reported before size or hash are looked at. For an available one, only the
 * first 12 characters of the hash are shown, and an entry without a hash, as in the demo runtime,
 * gets a fixed word in its place.
 */
function modelState({ available, bytes, sha256 }: OcrLanguageData): string {
  if (!available) return '模型缺失';
  return `${formatFileSize(bytes)} · ${sha256 ? `SHA ${sha256.slice(0, 12)}…` : '已校验'}`;
}

function Engine({ runtime }: { runtime: OcrRuntimeSnapshot }) {
  const { available, engine, version, error, languages, pdfRenderer, dataRoot } = runtime;
  // The error text matters only when the engine is unavailable. `||` rather than `??` lets an
  // empty message fall back to the general sentence as well.
  return (
    <RuntimeCard
      name={`${engine} ${version}`}
      state={available ? '离线识别引擎已就绪，不会在首次使用时下载模型' : error || '识别引擎不可用'}
      isReady={available}
      badge={available ? '本机可用' : '需修复'}
    >
      <ul className="ocr-languages">
        {languages.map((language) => (
          <li key={language.code}>
            <i className="avatar">{language.code === 'chi_sim' ? '中' : 'EN'}</i>
            <div>
              {language.label}
              <p className="hint">{modelState(language)}</p>
            </div>
            <StateIcon isGood={language.available} />
          </li>
        ))}
      </ul>
      <p className="hint clip" title={dataRoot}>
        {pdfRenderer} · {dataRoot}
      </p>
    </RuntimeCard>
  );
}

function ResultRow({ file, onOpen }: { file: WorkspaceEntry; onOpen: () => void }) {
  // Empty texts are dropped before joining, so a file with only one known fact gets no stray
  // separator.
  const facts = [formatFileSize(file.size), formatRelativeTime(file.modifiedAt)].filter(Boolean);
  return (
    <button type="button" className="row tall" title={file.name} onClick={onOpen}>
      <FileTextIcon />
      <span className="label">
        {file.name}
        <small>{facts.join(' · ')}</small>
      </span>
    </button>
  );
}

/** Shows whether scans can be read and what has been. The agent does the reading, through its tools. */
export function OcrPanel({ task }: ToolPanelProps) {
  const { open } = useWorkspacePaths(task.id);
  const check = useRuntimeCheck(task.id, () => checkOcr(task.id), '离线 OCR 环境检查失败');
  // Until the check has answered, or if it fails, this is an empty list, and the group below
  // receives a count of 0.
  const results = check.value?.results ?? [];
  // The engine card needs a value and is left out until there is one, whereas the results group is
  // rendered from the start.
  return (
    <div className="workspace-body runtime-panel">
      <RuntimeCheck
        title="扫描报告与图片离线识读"
        hint="中英文 OCR · 混合 PDF 文本层 · 页级置信度 · 源文件哈希 · 全程本机处理"
        waiting="正在检查离线识读资源…"
        check={check}
      >
        {check.value && <Engine runtime={check.value.runtime} />}
      </RuntimeCheck>
      <SettingGroup title="直接交给 Quillfen" hint="把扫描件放入项目空间或作为附件发送，用自然语言说明页码与输出要求。">
        <ol className="ocr-examples">
          {EXAMPLES.map((example) => (
            <li key={example}>{example}</li>
          ))}
        </ol>
        <p className="hint">{FORMATS.join(' · ')}</p>
        <p className="hint">单次最多 20 页 · 144–300 DPI · 中文 / English / 双语</p>
      </SettingGroup>
      <ResultGroup
        title="最近识读成果"
        hint="正文与 JSON 审计记录默认保存在项目的 ocr/ 目录。"
        count={results.length}
        empty={NO_RESULTS}
      >
        {results.slice(0, MAX_SHOWN_RESULTS).map((file) => (
          <ResultRow key={file.path} file={file} onOpen={() => open(file.path)} />
        ))}
      </ResultGroup>
      <Caveat title="必须复核">
        表格结构、公式、多栏阅读顺序、手写内容，以及数值、小数点、上下标、单位和参考文献不能仅凭 OCR 定稿；Quillfen
        会保留原页定位与置信度供核对。
      </Caveat>
    </div>
  );
}
