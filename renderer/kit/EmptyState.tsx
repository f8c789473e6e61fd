/*
 * Fills an empty view with an icon, a title, a text and the action that helps, and offers one
 * ready-made case, for when no project is open.
 */
import { FolderOpenIcon, FolderPlusIcon, type Icon } from '@phosphor-icons/react';
import type { ReactNode } from 'react';
import { TextButton } from './buttons.tsx';

/** `children` is the action that helps. */
export function EmptyState({
  icon: Sign,
  title,
  text,
  children,
}: {
  icon: Icon;
  title: string;
  text: string;
  children?: ReactNode;
}) {
  return (
    <div className="empty">
      <Sign weight="light" />
      <h2>{title}</h2>
      <p>{text}</p>
      {children}
    </div>
  );
}

/**
 * The button only calls onOpenProject; choosing the folder and replacing this view afterwards are
 * left to the caller.
 */
export function ProjectRequiredState({ onOpenProject }: { onOpenProject: () => void }) {
  return (
    <section className="centred" aria-label="需要项目文件夹">
      <EmptyState
        icon={FolderOpenIcon}
        title="先打开一个项目文件夹"
        text="任务、对话与成果都保存在所属项目中。移除项目时，该项目的任务记录会一并删除，本地项目文件不会被删除。"
      >
        <TextButton onClick={onOpenProject}>
          <FolderPlusIcon />
          打开项目文件夹
        </TextButton>
      </EmptyState>
    </section>
  );
}
