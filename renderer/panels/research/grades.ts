/*
 * Holds the wording and colour for each evidence grade in one table. The Record type makes the
 * compiler ask for an entry whenever EvidenceGrade gains a value.
 */
import type { EvidenceGrade, OfficialVerification } from '../../../contracts/research.ts';

interface GradeWording {
  /** On a row of the list. */
  mark: string;
  /** In the detail pane, for the grades that may be cited. */
  fullMark?: string;
  tone?: 'good' | 'danger';
  /**
   * The check is optional, and the entries that read it must give a sentence without it too.
   */
  provenance: (check?: OfficialVerification) => string;
}

export const GRADES: Record<EvidenceGrade, GradeWording> = {
  'publisher-verified': {
    mark: '官网已核',
    fullMark: '期刊官网已核验',
    tone: 'good',
    // An ISO time such as 2024-05-01T08:00:00Z is cut to 2024-05-01; with no check the date is
    // left blank.
    provenance: (check) =>
      `DOI、题名、作者与期刊官网已于 ${check?.verifiedAt.slice(0, 10) ?? ''} 对齐。结论和实验数据仍需阅读原文。`,
  },
  'database-cross-checked': {
    mark: '多库已核',
    fullMark: '多库交叉核验',
    tone: 'good',
    provenance: () => '题录已由真正独立的数据库交叉匹配；若用于最新进展或关键结论，仍应打开期刊页/全文。',
  },
  'authoritative-database-verified': {
    mark: '权威题录',
    fullMark: '权威数据库题录',
    tone: 'good',
    provenance: () =>
      '题名、作者和标识符来自权威数据库公开题录，可用于一般题录引用；“最新”判定和关键结论仍需官网或另一独立数据库复核。',
  },
  candidate: { mark: '候选', provenance: () => '目前只有聚合来源或字段不完整，不能直接进入正式结论或参考文献。' },
  conflict: {
    mark: '字段冲突',
    tone: 'danger',
    provenance: (check) => `发现冲突：${check?.conflicts.join('；') ?? ''}`,
  },
};
