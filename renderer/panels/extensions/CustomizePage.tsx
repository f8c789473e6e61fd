/*
 * Shows the plugins or the skills beside a small navigation. The chosen tab is read from the
 * shell's store rather than kept here, and a click asks the shell to change it through
 * `openCustomize`.
 */
import './extensions.css';

import { PuzzlePieceIcon, SparkleIcon } from '@phosphor-icons/react';
import { useShell, useShellState } from '../../shell/shell-context.ts';
import { PluginPanel } from './plugins/PluginPanel.tsx';
import { SkillsPage } from './skills/SkillsPage.tsx';

/**
 * `as const` keeps the ids as literal types instead of widening them to `string`.
 */
const tabs = [
  { id: 'plugins', label: '插件', Sign: PuzzlePieceIcon },
  { id: 'skills', label: '技能', Sign: SparkleIcon },
] as const;

/**
 * The content is keyed by the tab, so React builds it anew on a switch and nothing, such as a
 * scroll position, carries over. Any tab other than `plugins` shows the skills.
 */
export function CustomizePage() {
  const shell = useShell();
  const tab = useShellState((state) => state.customizeTab);
  return (
    <section className="customize" aria-label="Customize">
      <nav aria-label="自定义">
        <h2 className="group-title">自定义</h2>
        {tabs.map(({ id, label, Sign }) => (
          <button
            key={id}
            type="button"
            className="row"
            aria-current={tab === id ? 'page' : undefined}
            onClick={() => shell.openCustomize(id)}
          >
            <Sign weight={tab === id ? 'fill' : 'regular'} />
            <span className="label">{label}</span>
          </button>
        ))}
      </nav>
      <div key={tab} className="customize-content">
        {tab === 'plugins' ? <PluginPanel /> : <SkillsPage />}
      </div>
    </section>
  );
}
