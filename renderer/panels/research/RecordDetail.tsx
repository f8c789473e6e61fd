/*
 * Shows one literature record in full: its origin, title, authors, actions, facts and abstract,
 * and how far it can be relied on. The evidence grade selects the marks and the wording from
 * GRADES. Saving and closing are left to the caller, and the panel holds no state.
 */
import { ArrowSquareOutIcon, BookmarkSimpleIcon, XIcon } from '@phosphor-icons/react';
import type { ResearchRecord } from '../../../contracts/research.ts';
import { classNames, IconButton, openInAppBrowser, TextButton } from '../../kit/kit.ts';
import { type Fact, Facts } from '../pieces/pieces.ts';
import { GRADES } from './grades.ts';
import { sourceLine } from './sources.ts';

/**
 * Says openly that a source gave no value, so a gap isn't mistaken for a fact.
 */
const MISSING = '未返回';

function factsOf({
  journal,
  publishedAt,
  year,
  doi,
  pmid,
  citedByCount,
  officialVerification,
}: ResearchRecord): Fact[] {
  // Source, date, DOI and citations keep their row even when unknown, while PMID and the official
  // page vanish through the filter. A date loses its time, so 2023-05-01T08:00:00Z reads
  // 2023-05-01, and without a date the year stands in. A count of 0 stays 0, because ?? replaces
  // only null and undefined.
  return [
    { label: '来源', value: journal ?? MISSING },
    { label: '发表', value: publishedAt?.replace(/T\d.*/, '') ?? year ?? MISSING },
    { label: 'DOI', value: doi ?? MISSING },
    { label: 'PMID', value: pmid },
    { label: '被引', value: citedByCount ?? MISSING },
    { label: '官方页', value: officialVerification?.publisherDomain },
  ].filter(({ value }) => value !== undefined);
}

interface RecordDetailProps {
  record: ResearchRecord;
  isSaved: boolean;
  onToggleSaved: () => void;
  onClose: () => void;
}

export function RecordDetail({ record, isSaved, onToggleSaved, onClose }: RecordDetailProps) {
  // A record without a grade is treated as a candidate, so GRADES is never looked up with
  // undefined.
  const { title, authors, sources, openAccess, abstract, claimable, url, evidenceGrade = 'candidate' } = record;
  const { fullMark, tone, provenance } = GRADES[evidenceGrade];
  // The link button is disabled without a url, and its handler checks again, which also narrows
  // the type. The last heading takes its words from claimable but its colour from the grade, with
  // caution where the grade has no tone.
  return (
    <aside className="research-detail" aria-label="文献详情">
      <header>
        <p className="hint">
          <span>{sourceLine(sources)}</span>
          {fullMark && <span className="good">{fullMark}</span>}
          {openAccess && <span>OPEN ACCESS</span>}
        </p>
        <IconButton className="small" label="关闭详情" onClick={onClose}>
          <XIcon />
        </IconButton>
      </header>
      <h2>{title}</h2>
      <p className="hint">{authors.join('，') || '作者信息缺失'}</p>
      <div className="research-actions">
        <TextButton onClick={onToggleSaved}>
          <BookmarkSimpleIcon weight={isSaved ? 'fill' : 'regular'} />
          {isSaved ? '移出依据库' : '保存到依据库'}
        </TextButton>
        <TextButton disabled={!url} onClick={() => url && openInAppBrowser(url)}>
          <ArrowSquareOutIcon />
          打开{evidenceGrade === 'publisher-verified' ? '期刊官网' : '题录/原文'}
        </TextButton>
      </div>
      <Facts rows={factsOf(record)} />
      <h3>摘要元数据</h3>
      <p className={classNames(!abstract && 'hint')}>
        {abstract ?? '该来源未返回摘要。Quillfen 不会根据题名补写摘要或研究结论。'}
      </p>
      <h3 className={tone ?? 'caution'}>{claimable ? '可用于题录引用' : '仅作为候选'}</h3>
      <p className="hint">{provenance(record.officialVerification)}</p>
    </aside>
  );
}
