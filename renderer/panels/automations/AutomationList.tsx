/*
 * Lists the automations with a search field and status tabs, and passes a clicked record to
 * center.select. Filter and search text are local to the list, while records and selection come
 * from the center. Each row combines the stored record with a standing computed from shell state.
 */
import { PlusIcon } from '@phosphor-icons/react';
import { useState } from 'react';
import { type AutomationRecord, isUnreadRun } from '../../../contracts/automations.ts';
import { classNames, formatRelativeTime, scheduleSummaryLabel, TextButton } from '../../kit/kit.ts';
import { useShellState } from '../../shell/shell-context.ts';
import { SearchField, Tabs } from '../pieces/pieces.ts';
import { automationStanding, automationStandings, runStatuses } from './automation-labels.ts';
import type { Center } from './use-automation-center.ts';

/**
 * Apart from the first, the ids are compared directly with a record's status, so they must be
 * spelled the same. A completed automation appears only under the first tab.
 */
const filters = [
  { id: 'all', label: '全部' },
  { id: 'active', label: '运行中' },
  { id: 'paused', label: '已暂停' },
] as const;
type Filter = (typeof filters)[number]['id'];

const nextRunFormat = new Intl.DateTimeFormat('zh-CN', {
  month: 'numeric',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
});

/**
 * Expects the newest run first. Any run takes precedence over the next planned time, so that time
 * shows only before the first run.
 */
function progressLine({ runs: [newest], nextRunAt }: AutomationRecord): string {
  if (newest) return `${runStatuses[newest.status].word} · ${formatRelativeTime(newest.triggeredAt)}`;
  return nextRunAt ? `下次 ${nextRunFormat.format(new Date(nextRunAt))}` : '尚未运行';
}

function AutomationRow({ record, center }: { record: AutomationRecord; center: Center }) {
  // The standing can differ from the stored status. If it does, its word replaces the progress
  // line; if not, the word is left to screen readers and the icon shows it to everyone else.
  const standing = useShellState((state) => automationStanding(state, record));
  const { word, Sign, tone } = automationStandings[standing];
  const unread = record.runs.filter(isUnreadRun).length;
  return (
    <button
      type="button"
      className="row tall"
      title={record.name}
      aria-current={record.id === center.selected?.id || undefined}
      onClick={() => center.select(record)}
    >
      <Sign className={classNames('icon', tone)} />
      <span className="label">
        {record.name}
        {standing === record.status && <span className="sr-only">{word}</span>}
        <small>{scheduleSummaryLabel(record.schedule)}</small>
        <small>{standing === record.status ? progressLine(record) : word}</small>
      </span>
      {unread > 0 && <span className="badge">{unread}</span>}
    </button>
  );
}

export function AutomationList({ center }: { center: Center }) {
  const [filter, setFilter] = useState<Filter>('all');
  const [search, setSearch] = useState('');
  // Serves both the rows and the tab counts. The counts ignore the search, so a tab may say 5
  // while two rows are shown.
  const under = (wanted: Filter) => center.records.filter(({ status }) => wanted === 'all' || wanted === status);
  const query = search.trim().toLowerCase();
  // A blank search keeps every record under the tab, because any string includes the empty string.
  const shown = under(filter).filter(({ name, prompt }) =>
    [name, prompt].some((text) => text.toLowerCase().includes(query)),
  );

  // The empty message tells a list with no automations at all from one where the filter or search
  // left nothing.
  return (
    <div className="automation-list">
      <header>
        <h1>定时任务</h1>
        <TextButton onClick={() => center.openEditor()}>
          <PlusIcon />
          新建任务
        </TextButton>
      </header>
      <SearchField label="搜索自动化" placeholder="搜索自动化…" value={search} onChange={setSearch} />
      <Tabs
        label="按状态筛选"
        tabs={filters.map((tab) => ({ ...tab, count: under(tab.id).length }))}
        value={filter}
        onChange={setFilter}
      />
      <div className="automation-rows">
        {shown.map((record) => (
          <AutomationRow key={record.id} record={record} center={center} />
        ))}
        {shown.length === 0 && (
          <p>
            {center.records.length > 0 ? '没有匹配的自动化' : '还没有自动化'}
            <span className="hint">可创建周期检查、项目报告、文献监测或同任务提醒。</span>
          </p>
        )}
      </div>
    </div>
  );
}
