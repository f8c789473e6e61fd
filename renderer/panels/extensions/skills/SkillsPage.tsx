/*
 * Shows the skills of the task on display, with a search box, a button to discover them again and
 * one to install from a folder. Loading, switching and installing are left to useSkills, whose
 * result is passed whole to each entry; the page itself keeps only the search text. Filtering
 * happens on every render and sends no request.
 */
import { ArrowsClockwiseIcon, FolderPlusIcon, MagnifyingGlassIcon } from '@phosphor-icons/react';
import { useState } from 'react';
import type { SkillSummary } from '../../../../contracts/extensions.ts';
import { classNames, EmptyState, IconButton, Spinner, TextButton } from '../../../kit/kit.ts';
import { useShell, useShellState } from '../../../shell/shell-context.ts';
import { selectShownTaskId } from '../../../shell/state/selectors.ts';
import { Notice, SearchField } from '../../pieces/pieces.ts';
import { SkillEntry } from './SkillEntry.tsx';
import { useSkills } from './use-skills.ts';

function filterSkills(skills: SkillSummary[], search: string): SkillSummary[] {
  // The trimmed text is sought as one phrase across the joined fields, ignoring case: " Soil "
  // becomes "soil", while "soil map" needs those words side by side. Empty text matches every
  // skill.
  const needle = search.trim().toLowerCase();
  return skills.filter(({ displayName, name, description }) =>
    `${displayName} ${name} ${description}`.toLowerCase().includes(needle),
  );
}

export function SkillsPage() {
  const page = useSkills(useShellState(selectShownTaskId), useShell().showToast);
  const [search, setSearch] = useState('');
  const { skills, loading } = page;
  // Rows are held back while loading, so the busy notice stands alone and the no-match message
  // waits for the answer. The enabled count in the header uses the unfiltered skills, so a search
  // doesn't change it.
  const shown = loading ? [] : filterSkills(skills, search);
  return (
    <div className="extensions">
      <header className="extensions-header">
        <div>
          <h1>技能</h1>
          <p className="hint">让专业知识以可复用能力参与每一项任务</p>
        </div>
        <IconButton label="重新发现技能" disabled={loading} onClick={page.reload}>
          <ArrowsClockwiseIcon className={classNames('icon', loading && 'spinner')} />
        </IconButton>
        <TextButton className="primary" disabled={page.isInstalling} onClick={() => page.install()}>
          {page.isInstalling ? <Spinner /> : <FolderPlusIcon />}
          安装技能
        </TextButton>
      </header>
      <SearchField label="搜索技能" value={search} onChange={setSearch} />
      <div className="skill-columns skill-head">
        <span>
          专业能力
          <span className="aside">
            {skills.filter(({ enabled }) => enabled).length}/{skills.length} 已启用
          </span>
        </span>
        <span>来源</span>
        <span>状态</span>
      </div>
      <ul aria-label="技能" aria-busy={loading}>
        {shown.map((skill) => (
          <SkillEntry key={skill.id} skill={skill} page={page} />
        ))}
      </ul>
      {loading && <Notice tone="busy">正在发现技能</Notice>}
      {!loading && shown.length === 0 && (
        <EmptyState icon={MagnifyingGlassIcon} title="没有匹配的 Skill" text="换一个名称、领域或工作流关键词。" />
      )}
    </div>
  );
}
