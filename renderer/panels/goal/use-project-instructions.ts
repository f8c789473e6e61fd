/*
 * Fetches a task's project instructions on demand and keeps them in the state of the calling
 * component, so they last as long as it stays mounted.
 */
import { useState } from 'react';
import { PROJECT_INSTRUCTIONS_BUDGET_BYTES, type ProjectInstructions } from '../../../contracts/extensions.ts';
import { type ShowToast, useRequests } from '../../kit/kit.ts';

const DEMO_RECORD: ProjectInstructions = {
  workspacePath: '',
  projectRoot: '',
  sources: [],
  content: '',
  totalBytes: 0,
  truncated: false,
  maximumBytes: PROJECT_INSTRUCTIONS_BUDGET_BYTES,
};

/** A loaded record stays; after a failure the next `load` asks again. */
export function useProjectInstructions(taskId: string, onToast: ShowToast) {
  const [record, setRecord] = useState<ProjectInstructions>();
  const { isBusy, send } = useRequests(onToast);
  function load(): void {
    if (record) return;
    // Without the desktop bridge the empty demo record is stored, which then counts as loaded too.
    send('项目指令加载失败', async () =>
      setRecord((await window.quillfen?.getProjectInstructions(taskId)) ?? DEMO_RECORD),
    );
  }
  return { record, loading: isBusy, load };
}
