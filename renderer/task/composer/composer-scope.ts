// What the shell hands to the composer, and what the composer's parts share among them.

import type { Dispatch, SetStateAction } from 'react';
import type { DesktopBridge } from '../../../contracts/bridge.ts';
import type { PublicProvider, PublicSettings } from '../../../contracts/settings.ts';
import type { AttachmentRecord, Task } from '../../../contracts/task.ts';
import type { Requests, ShowToast } from '../../kit/kit.ts';

export interface ComposerProps {
  task: Task;
  /** The task exists only in the page so far, under an id that the main process does not know. */
  creating: boolean;
  /** A text that waits for this task's prompt box. */
  initialPrompt?: string;
  /** Takes it, and answers the box's new text. */
  onTakeInitialPrompt: (typed: string) => string;
  /** Gives a text that could not be sent back to its task, which may no longer be the one shown. */
  onReturnPrompt: (taskId: string, prompt: string) => void;
  settings: PublicSettings;
  activeProvider?: PublicProvider;
  /** Queued for this task's next turn. */
  attachments: AttachmentRecord[];
  /** By task id, since files may arrive after the user has moved on to another task. */
  onAttachments: (taskId: string, change: (attachments: AttachmentRecord[]) => AttachmentRecord[]) => void;
  onTask: (task: Task) => void;
  /** Changes the page's record as it is at that moment. */
  onChangeTask: (taskId: string, change: (task: Task) => Task) => void;
  /** The text with which the prompt box starts: what `onDraft` last reported. */
  draft: string;
  onDraft: (text: string) => void;
  onToast: ShowToast;
  onUpdateSettings: (settings: PublicSettings) => void;
  /** Answers false for a review that could not start. */
  onReview: (instructions?: string) => Promise<boolean | void> | void;
  onSettings: (section: 'mcp' | 'providers') => void;
  onQuickChat: (seed?: string) => void;
  onSkills: () => void;
  onFiles: () => void;
  onGoal: () => void;
  onFork: () => void;
  onRename: () => void;
  onArchive: () => void;
  onNewTask: () => void;
  onTerminal: () => void;
  onChanges: () => void;
  onResearch: () => void;
  onAutomations: () => void;
}

/** The menus, panels and confirmations, of which one at a time is open. */
export type ComposerLayer =
  | 'add'
  | 'autonomy'
  | 'environment'
  | 'profile'
  | 'model'
  | 'status'
  | 'reasoning'
  | 'context'
  | 'confirm-full-access'
  | 'confirm-max-reasoning';

export type ComposerRequests = Pick<
  DesktopBridge,
  | 'startRun'
  | 'stopRun'
  | 'retryRun'
  | 'queueFollowUp'
  | 'updateFollowUp'
  | 'reorderFollowUps'
  | 'deleteFollowUp'
  | 'setFollowUpQueueEnabled'
  | 'startNextFollowUp'
  | 'steerRun'
  | 'updateTaskPreferences'
  | 'setTaskInteractionMode'
  | 'setTaskProfessionalProfile'
  | 'updateTaskControl'
  | 'saveProvider'
  | 'inspectTaskContext'
  | 'compactTaskContext'
  | 'cancelContextCompaction'
  | 'restoreFullTaskContext'
  | 'inspectGitWorkspace'
  | 'configureTaskEnvironment'
  | 'handoffTaskEnvironment'
  | 'createWorktreeBranch'
  | 'openTaskWorkspace'
  | 'listSkills'
  | 'initializeProjectInstructions'
  | 'chooseAttachments'
  | 'startDictation'
  | 'cancelDictation'
>;

export type ContextAction = 'compact' | 'restore';

/**
 * `isBusy` and `send` are those of the task's own requests: runs, follow-ups, preferences and the mode. Like the context
 * action they belong to the task, so a long one holds up no other task.
 */
export interface ComposerScope extends ComposerProps, Pick<Requests, 'isBusy' | 'send'> {
  requests: ComposerRequests;
  running: boolean;
  contextAction: ContextAction | undefined;
  setContextAction: (action: ContextAction | undefined) => void;
  /** The page's ids of the runs that were stopped before the main process had started them. */
  stoppedStarts: Set<string>;
  /** Nothing that shapes the next turn may be changed now. */
  isLocked: boolean;
  prompt: string;
  setPrompt: Dispatch<SetStateAction<string>>;
  focusPrompt: () => void;
  layer: ComposerLayer | undefined;
  openLayer: (layer: ComposerLayer) => void;
  toggleLayer: (layer: ComposerLayer) => void;
  closeLayer: (layer: ComposerLayer) => void;
}
