// How independent the evidence of delegated sub-tasks is. The collaboration tools hand this record to the model as it is.

import type { TaskStatus } from './task.ts';

export type ConflictSignal = 'unresolved-conflict' | 'contradictory-evidence' | 'uncertain-attribution';

export interface CollaborationTaskAudit {
  taskId: string;
  role: string;
  status: TaskStatus;
  /** Sorted keys of the forms `url:`, `doi:`, `pmid:`, `arxiv:` and `file:`. */
  evidenceKeys: string[];
  /** Those keys that no other completed sub-task holds. */
  exclusiveEvidenceKeys: string[];
  conflictSignals: ConflictSignal[];
}

export interface CollaborationEvidenceAudit {
  schemaVersion: 1;
  completedTasks: number;
  tasksWithEvidence: number;
  independentEvidenceGroups: number;
  sharedEvidenceKeys: string[];
  unresolvedConflictTasks: string[];
  /** The answer may speak of an independent consensus among the sub-tasks. */
  consensusEligible: boolean;
  taskAudits: CollaborationTaskAudit[];
  notice: string;
}
