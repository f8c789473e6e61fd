/*
 * Lists literature records as selectable rows and draws a long list in steps. RecordList decides
 * how many rows are drawn and works out each row's flags, and the memoised RecordRow draws one
 * record. Selection and saved state belong to the caller.
 */
import { BookmarkSimpleIcon } from '@phosphor-icons/react';
import { memo } from 'react';
import type { ResearchRecord } from '../../../contracts/research.ts';
import { classNames } from '../../kit/kit.ts';
import { useDrawnSlices } from '../pieces/pieces.ts';
import { GRADES } from './grades.ts';
import { sourceLine } from './sources.ts';

/**
 * Seven authors read as the first five followed by 等; exactly five are shown without it.
 */
const SHOWN_AUTHORS = 5;
/**
 * Smaller steps keep each render short but need more of them before the list is complete.
 */
const ROWS_PER_SLICE = 200;

interface RowProps {
  record: ResearchRecord;
  isSelected: boolean;
  isSaved: boolean;
  onSelect: (record: ResearchRecord) => void;
}

/**
 * The memo skips a row whose props are all identical, so selecting another record redraws just the
 * rows whose flag changed. This holds only while the caller passes the same onSelect function from
 * render to render.
 */
const RecordRow = memo(function RecordRow({ record, isSelected, isSaved, onSelect }: RowProps) {
  const { title, authors, journal, year, doi, sources, openAccess, citedByCount } = record;
  // Ungraded records share the candidate's mark and tone, as in the detail view.
  const { mark, tone } = GRADES[record.evidenceGrade ?? 'candidate'];
  const authorLine = authors.slice(0, SHOWN_AUTHORS).join('，') + (authors.length > SHOWN_AUTHORS ? ' 等' : '');
  return (
    <li>
      <button
        type="button"
        className="row research-record"
        aria-current={isSelected || undefined}
        onClick={() => onSelect(record)}
      >
        <span>
          <b>{title}</b>
          <small className="clip">{authorLine || '作者信息缺失'}</small>
          <small className="clip">{[journal, year, doi && `DOI ${doi}`].filter(Boolean).join(' · ')}</small>
          <small className="clip">{sourceLine(sources)}</small>
        </span>
        <span className="aside">
          <span className={classNames(tone)}>{mark}</span>
          {openAccess && <span>OA</span>}
          {citedByCount !== undefined && <span>被引 {citedByCount}</span>}
        </span>
        <BookmarkSimpleIcon weight={isSaved ? 'fill' : 'regular'} />
        {isSaved && <span className="sr-only">已保存</span>}
      </button>
    </li>
  );
});

interface RecordListProps extends Pick<RowProps, 'onSelect'> {
  records: ResearchRecord[];
  selected?: ResearchRecord;
  /**
   * Called here for each drawn row, so the row receives a plain boolean and a new function doesn't
   * defeat its memo.
   */
  isSaved: (record: ResearchRecord) => boolean;
}

export function RecordList({ records, selected, isSaved, onSelect }: RecordListProps) {
  // 450 records make 3 slices. With 2 of them drawn, 400 rows appear; with all 3 the product is
  // 600, and slice simply stops at the 450th.
  const drawnRows = useDrawnSlices(Math.ceil(records.length / ROWS_PER_SLICE)) * ROWS_PER_SLICE;
  return (
    <ul className="research-records" aria-label="文献">
      {records.slice(0, drawnRows).map((record) => (
        // Records without authors or DOI can share an id.
        <RecordRow
          key={`${record.id} ${record.url} ${record.sources[0]}`}
          record={record}
          isSelected={record.id === selected?.id}
          isSaved={isSaved(record)}
          onSelect={onSelect}
        />
      ))}
    </ul>
  );
}
