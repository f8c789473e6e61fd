import { GitBranchIcon } from '@phosphor-icons/react';
import { type ComponentProps, createContext, use } from 'react';
import { classNames, TextButton } from '../../kit/kit.ts';

/** Reaches the fork buttons past their turns, so that the start and the end of a run redraw no earlier turn. */
export const TaskRunningContext = createContext(false);

const branchIcon = <GitBranchIcon />;

export function ForkButton({ className, children, ...button }: ComponentProps<'button'>) {
  return (
    <TextButton className={classNames('quiet small', className)} disabled={use(TaskRunningContext)} {...button}>
      {branchIcon}
      {children}
    </TextButton>
  );
}
