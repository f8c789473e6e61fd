import type { Icon } from '@phosphor-icons/react';
import type { ReactNode } from 'react';

interface EntryProps {
  icon: Icon;
  title: string;
  /** Stands beside the title. */
  remark: ReactNode;
  description: string;
  action: ReactNode;
  children?: ReactNode;
  /** Runs under the text and the action, to the right edge. */
  below?: ReactNode;
}

/** One pack or plugin of a list: its sign in the margin, its text, and its action at the right. */
export function Entry({ icon: Sign, title, remark, description, action, children, below }: EntryProps) {
  return (
    <article className="extension-entry" aria-label={title}>
      <Sign />
      <div>
        <header>
          <h4>{title}</h4>
          <span className="aside">{remark}</span>
        </header>
        <p>{description}</p>
        {children}
      </div>
      <footer>{action}</footer>
      {below}
    </article>
  );
}
