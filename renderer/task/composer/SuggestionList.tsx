/*
 * Shows the suggestions for commands, skills and project files as a floating list above the
 * prompt. What is typed and which entry is selected are managed elsewhere; a click here just
 * reports the entry's index. The list draws from a remembered copy of the last shown suggestions,
 * so it does not empty while it closes. Pressing the mouse on it is prevented from taking the
 * focus away from the text box.
 */
import { CubeIcon, CurrencyDollarIcon, FilesIcon } from '@phosphor-icons/react';
import { Fragment, useEffect, useState } from 'react';
import { classNames, FileName, FloatingSurface, Spinner } from '../../kit/kit.ts';
import { noteRoomAbove } from './room-above.ts';
import type { Suggestion, TriggerKind } from './suggestions.ts';
import type { Suggestions } from './use-suggestions.ts';

const listWords: Record<TriggerKind, { label: string; heading?: string }> = {
  slash: { label: '斜杠命令' },
  skill: { label: '技能', heading: '已启用技能' },
  mention: { label: '项目文件', heading: '引用项目文件' },
};

/**
 * The scroll effect below finds the selected row by this id, so both must build it here.
 */
export const suggestionId = (index: number) => `composer-suggestion-${index}`;

export function SuggestionList({ suggestions }: { suggestions: Suggestions }) {
  const { isShown, selected, chooseSuggestion } = suggestions;
  // The list fades out with the entries that it showed last.
  const [lastShown, setLastShown] = useState(suggestions);
  // Set while rendering, so new entries appear without first drawing the old ones. The repeated
  // render receives the same prop, which makes the condition false.
  if (isShown && lastShown !== suggestions) setLastShown(suggestions);
  const { kind = 'slash', entries } = lastShown;
  const { label, heading } = listWords[kind];
  // Only the slash list mixes commands and skills. For command, skill, skill, command this is 1:
  // the heading goes before index 1 and a rule before index 3, where commands resume. With no
  // skills it stays -1 and neither appears.
  const firstSkill = kind === 'slash' ? entries.findIndex((entry) => entry.kind === 'skill') : -1;

  // Undefined when the selection lies outside the remembered entries.
  const selectedKey = entries[selected]?.key;
  // Depends on the key as well as the index, so a new entry at the same position is scrolled into
  // view too. With "nearest", a row already visible causes no movement.
  useEffect(() => {
    document.getElementById(suggestionId(selected))?.scrollIntoView({ block: 'nearest' });
  }, [selected, selectedKey]);

  return (
    <FloatingSurface
      ref={noteRoomAbove}
      open={isShown}
      className="menu suggestions"
      role="listbox"
      ariaLabel={label}
      onMouseDown={(event) => event.preventDefault()}
    >
      {heading && (
        <header>
          <span>{heading}</span>
          <span>↑↓ 选择 · Enter 确认 · Esc 关闭</span>
        </header>
      )}
      {entries.map((entry, index) => (
        <Fragment key={entry.key}>
          {index === firstSkill && <h3 className="group-title">技能</h3>}
          {firstSkill >= 0 && entry.kind === 'command' && entries[index - 1]?.kind === 'skill' && <hr />}
          <div
            id={suggestionId(index)}
            className={classNames('row', kind !== 'slash' && 'tall')}
            role="option"
            aria-selected={index === selected}
            onClick={() => chooseSuggestion(index)}
          >
            <EntryContent entry={entry} isInSlashList={kind === 'slash'} />
          </div>
        </Fragment>
      ))}
      {entries.length === 0 && (
        <p className="row hint">
          <Spinner />
          正在检索项目文件…
        </p>
      )}
    </FloatingSurface>
  );
}

function EntryContent({ entry, isInSlashList }: { entry: Suggestion; isInSlashList: boolean }) {
  if (entry.kind === 'command') {
    return (
      <>
        <entry.command.icon />
        <span className="label">
          <b>{entry.command.label}</b>
          <span className="aside">{entry.detail}</span>
        </span>
      </>
    );
  }
  if (entry.kind === 'file') {
    return (
      <>
        <FilesIcon />
        <span className="label">
          <FileName name={entry.hit.name} />
          <small>{entry.hit.path}</small>
        </span>
        <span className="aside">{entry.hit.matchKind === 'content' ? '内容' : '名称'}</span>
      </>
    );
  }
  // Commands and files have returned by now, so the entry is a skill. The slash list shows its
  // display name and origin, the skill list the name as typed after "$".
  const { name, displayName, shortDescription, source } = entry.skill;
  return isInSlashList ? (
    <>
      <CubeIcon />
      <span className="label">
        <b>{displayName}</b>
        <span className="aside">{shortDescription}</span>
      </span>
      <span className="aside">{source === 'builtin' ? '内置' : '个人'}</span>
    </>
  ) : (
    <>
      <CurrencyDollarIcon />
      <span className="label">
        <b>{`$${name}`}</b>
        <small>{displayName}</small>
      </span>
      <span className="aside clip">{shortDescription}</span>
    </>
  );
}
