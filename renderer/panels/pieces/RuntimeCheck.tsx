// What the panels have in common that show whether something on this machine is ready.

import './runtime-check.css';

import { ArrowClockwiseIcon, CheckCircleIcon, WarningIcon } from '@phosphor-icons/react';
import { type ReactNode, useEffect } from 'react';
import { classNames, Spinner, TextButton } from '../../kit/kit.ts';
import { useShell } from '../../shell/shell-context.ts';
import { Notice } from './Notice.tsx';
import { SettingGroup } from './SettingRows.tsx';
import { type Loaded, useLoaded } from './use-loaded.ts';

/** A failed check shows as a toast and leaves the last answer in place. */
export function useRuntimeCheck<Value>(taskId: string, check: () => Promise<Value>, fallback: string): Loaded<Value> {
  const shell = useShell();
  const loaded = useLoaded(taskId, check, fallback);
  // `useLoaded` empties the error while it loads, so a second failure with the same text still
  // changes the dependency and shows a toast again.
  useEffect(() => {
    if (loaded.error) shell.showToast(loaded.error, 'failure');
  }, [shell, loaded.error]);
  return loaded;
}

interface RuntimeCheckProps {
  title: string;
  hint: string;
  /** Shown until the first answer. */
  waiting: string;
  /**
   * `replace` takes the value as a parameter, so under strict function types a `Loaded` of a
   * particular type would not fit `Loaded<unknown>` with it.
   */
  check: Omit<Loaded<unknown>, 'replace'>;
  children: ReactNode;
}

/**
 * Shows `children` as soon as there is a value, and keeps them through a reload or a failed one,
 * as `useLoaded` keeps the value. Only a failure before the first answer is told here in place of
 * `waiting`. The test is for truth, so an answer of 0, false or an empty string would count as
 * none. The caller builds `children` before the answer is there, so building them must cope with
 * an undefined value.
 */
export function RuntimeCheck({ title, hint, waiting, check, children }: RuntimeCheckProps) {
  // Disabled during a check, so that clicks can't pile up further requests.
  const again = (
    <TextButton disabled={check.loading} onClick={check.reload}>
      {check.loading ? <Spinner /> : <ArrowClockwiseIcon />}
      重新检查
    </TextButton>
  );
  return (
    <SettingGroup title={title} hint={hint} action={again}>
      {check.value ? children : <Notice tone={check.error ? 'danger' : 'busy'}>{check.error || waiting}</Notice>}
    </SettingGroup>
  );
}

export function StateIcon({ isGood }: { isGood: boolean }) {
  return isGood ? <CheckCircleIcon weight="fill" className="icon good" /> : <WarningIcon className="icon caution" />;
}

interface RuntimeCardProps {
  name: string;
  state: string;
  isReady: boolean;
  badge: string;
  children: ReactNode;
}

/**
 * `isReady` chooses only the colour and the dot. The words in `state` and `badge` are the caller's
 * and have to agree with it.
 */
export function RuntimeCard({ name, state, isReady, badge, children }: RuntimeCardProps) {
  return (
    <article className="runtime-card" aria-label={name}>
      <header>
        <div>
          <h4>{name}</h4>
          <p className="hint">{state}</p>
        </div>
        <span className={classNames('sign', isReady ? 'good' : 'caution')}>
          <i className={classNames('dot', !isReady && 'hollow')} />
          {badge}
        </span>
      </header>
      {children}
    </article>
  );
}

/** A list of results with their number, or the words that stand in for an empty one. */
export function ResultGroup({
  title,
  hint,
  count,
  empty,
  children,
}: {
  title: string;
  hint: string;
  count: number;
  empty: { title: string; text: string };
  children: ReactNode;
}) {
  // `count` alone decides: at 0 the `children` are not drawn, whatever they hold, so it has to
  // match the rows passed in.
  return (
    <SettingGroup title={title} hint={hint} action={<span className="aside">{count}</span>}>
      {count > 0 ? (
        <div className="result-rows">{children}</div>
      ) : (
        <div>
          <p>{empty.title}</p>
          <p className="hint">{empty.text}</p>
        </div>
      )}
    </SettingGroup>
  );
}

export function Caveat({ title, children }: { title: string; children: string }) {
  return (
    <aside className="setting-group caveat">
      <WarningIcon className="icon caution" />
      <div>
        <h3>{title}</h3>
        <p className="hint">{children}</p>
      </div>
    </aside>
  );
}
