/*
 * Lists the files that a task has produced, or an empty state while there are none, and lets the
 * user open or reveal them through that task's workspace paths.
 */
import { FileTextIcon } from '@phosphor-icons/react';
import { EmptyState, listedArtifacts } from '../../kit/kit.ts';
import type { ToolPanelProps } from '../../shell/surfaces.ts';
import { ArtifactBlock } from '../../task/conversation/ArtifactBlock.tsx';
import { useWorkspacePaths } from '../pieces/pieces.ts';

export function DeliverablesPanel({ task }: ToolPanelProps) {
  // This hook must stay above the early return, since React needs the same hooks in the same order
  // on each render.
  const { open, reveal } = useWorkspacePaths(task.id);
  if (task.artifacts.length === 0) {
    return (
      <div className="workspace-body">
        <EmptyState
          icon={FileTextIcon}
          title="还没有成果文件"
          text="要求 Quillfen 创建报告、表格、演示稿或其他项目文件后会显示在这里。"
        />
      </div>
    );
  }
  return (
    <div className="workspace-body deliverables-panel">
      <h2>真实任务成果</h2>
      <p className="hint">文件由工具写入当前项目空间，可使用本机 Office、WPS、GIS 或编辑器继续处理。</p>
      <ArtifactBlock
        artifacts={listedArtifacts(task)}
        onOpen={(path) => open(path)}
        onReveal={(path) => reveal(path)}
      />
    </div>
  );
}
