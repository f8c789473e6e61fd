/*
 * Shows the recorded run of a task behind a button that opens and closes the details. Nothing is
 * requested until the first opening; after that the answer feeds both the summary on the button
 * and the view below it. `Detail` picks between error, waiting, no run and the full view, and the
 * refresh action appears only while the section is open.
 */
import { CaretDownIcon, CaretRightIcon, CheckIcon, PulseIcon, WarningIcon } from '@phosphor-icons/react';
import { type ReactNode, useState } from 'react';
import type { RunDiagnostics, TraceSpan } from '../../../contracts/diagnostics.ts';
import { formatDuration, Spinner, TextButton } from '../../kit/kit.ts';
import { Counts, type Loaded, Notice, useLoaded } from '../pieces/pieces.ts';
import { InspectorSection } from './InspectorSection.tsx';
import { runStatusLabel } from './inspector-tables.ts';

const SHOWN_SPANS = 12;

const spanIcons: Record<TraceSpan['status'], ReactNode> = {
  ok: <CheckIcon />,
  running: <Spinner />,
  error: <WarningIcon className="icon danger" />,
  cancelled: <WarningIcon className="icon caution" />,
};

/**
 * The last 12 spans are listed newest first, assuming they arrive in order of time. With 15 spans
 * the rows run from the 15th back to the 4th, while the count above still says 15.
 */
function DiagnosticsView({ run: { checkpointCount, latestCheckpoint, effects, spans } }: { run: RunDiagnostics }) {
  // Every status other than completed counts as unverified, including one added to the contract
  // later.
  const unverified = effects.filter(({ status }) => status !== 'completed').length;
  return (
    <>
      <Counts
        counts={[
          { label: '检查点', value: checkpointCount },
          { label: '待核副作用', value: unverified, tone: unverified > 0 ? 'caution' : undefined },
          { label: 'Trace spans', value: spans.length },
        ]}
      />
      {latestCheckpoint && (
        <p className="hint">
          最近检查点 #{latestCheckpoint.sequence} {latestCheckpoint.phase}
        </p>
      )}
      <ol className="spans">
        {spans
          .slice(-SHOWN_SPANS)
          .reverse()
          .map(({ spanId, name, status, durationMs }) => (
            <li key={spanId}>
              {spanIcons[status]}
              <span className="clip" title={name}>
                {name}
              </span>
              <span className="aside">{formatDuration(durationMs)}</span>
            </li>
          ))}
      </ol>
      <p className="hint">仅显示本地脱敏元数据；提示词、密钥和原始内容不会出现在这里。</p>
    </>
  );
}

function Detail({ value, error }: Loaded<{ run: RunDiagnostics | undefined }>) {
  // The order matters: an error wins even if a value is present, and only the absence of both
  // means that the reading is still under way.
  if (error) return <Notice tone="danger">{error}</Notice>;
  if (!value) return <Notice tone="busy">正在读取本地诊断…</Notice>;
  return value.run ? <DiagnosticsView run={value.run} /> : <p className="hint">该任务还没有可诊断的运行记录。</p>;
}

/** Asks the run journal when it is first opened. */
export function RunDiagnosticsSection({ taskId }: { taskId: string }) {
  // Undefined means never opened, which differs from closed again. Both are falsy, so the first
  // click turns either into true.
  const [isOpen, setOpen] = useState<boolean>();
  // The task id stays the key after closing, so folding the section doesn't withdraw the request.
  // The answer is wrapped in an object because a task without a run yields undefined, which would
  // otherwise look like an answer that hasn't come.
  const diagnostics = useLoaded(
    isOpen === undefined ? undefined : taskId,
    async () => ({ run: await window.quillfen?.getRunDiagnostics({ taskId }) }),
    '运行诊断读取失败',
  );
  const { value, error, loading, reload } = diagnostics;
  const run = value?.run;
  // Before any answer the button invites the user to look; once an answer or an error is there, it
  // says that there is no run.
  const withoutRun = value || error ? '暂无运行记录' : '检查本地运行轨迹';
  const action = isOpen && (
    <TextButton className="quiet small" disabled={loading} onClick={reload}>
      {loading ? '读取中…' : '刷新'}
    </TextButton>
  );
  return (
    <InspectorSection title="运行诊断" action={action}>
      <button type="button" className="row inspector-entry" aria-expanded={!!isOpen} onClick={() => setOpen(!isOpen)}>
        <PulseIcon />
        <span>
          {run ? runStatusLabel(run.status) : withoutRun}
          <small>
            {run
              ? `${run.checkpointCount} 个检查点 · ${run.spans.length} 个跨度 · ${run.effects.length} 个副作用收据`
              : '检查点、工具收据和脱敏 Trace'}
          </small>
        </span>
        {isOpen ? <CaretDownIcon className="icon caret" /> : <CaretRightIcon className="icon caret" />}
      </button>
      {isOpen && <Detail {...diagnostics} />}
    </InspectorSection>
  );
}
