/*
 * Exports records as a reference file for a task through the desktop bridge and remembers the last
 * result for the export card.
 */
import { useState } from 'react';
import type { ReferenceExport, ReferenceFormat, ResearchRecord } from '../../../contracts/research.ts';
import { useRequests } from '../../kit/kit.ts';
import { useShell } from '../../shell/shell-context.ts';

export function useReferenceExport(taskId: string) {
  const shell = useShell();
  const { isBusy, send } = useRequests(shell.showToast);
  const [lastExport, setLastExport] = useState<ReferenceExport>();

  const exportReferences = (records: ResearchRecord[], format: ReferenceFormat) =>
    send('导出失败', async () => {
      // Throwing inside send gives an empty list the same failure handling as a rejected export.
      if (!records.length) throw new Error('当前没有可导出的文献');
      if (!window.quillfen) return shell.showToast('桌面版可导出到当前项目');
      const exported = await window.quillfen.exportReferences({ records, format, taskId });
      // The answer may carry an updated task, which the shell must receive to show the export's
      // effect on it.
      if (exported.task) shell.applyTaskUpdate(exported.task);
      setLastExport(exported);
      shell.showToast(`已导出 ${records.length} 条：${exported.relativePath}`);
    });
  return { isExporting: isBusy, lastExport, exportReferences };
}
