/*
 * Renders one skill as a list item: a row with symbol, names, source and switch, and below it the
 * full detail when this skill is the expanded one. The row keeps no state of its own; it reads the
 * expanded detail and the id being changed from the page object and hands clicks back to it. The
 * detail therefore appears only after the page has finished reading it, not at the click.
 */
import {
  CaretDownIcon,
  CaretUpIcon,
  ChartLineIcon,
  FlaskIcon,
  FolderOpenIcon,
  GlobeHemisphereEastIcon,
  type Icon,
  MapTrifoldIcon,
  PenNibIcon,
  PlantIcon,
  SparkleIcon,
} from '@phosphor-icons/react';
import { useEffect, useRef } from 'react';
import type { SkillDetail, SkillSource, SkillSummary } from '../../../../contracts/extensions.ts';
import { IconButton, TextButton } from '../../../kit/kit.ts';
import { EnableSwitch } from '../EnableSwitch.tsx';
import type { Skills } from './use-skills.ts';

/**
 * The label says where a skill comes from, the reach where it can be used; both are shown in the
 * source column.
 */
const skillSourceLabels: Record<SkillSource, [label: string, reach: string]> = {
  builtin: ['Quillfen 内置', '随应用提供'],
  plugin: ['已安装插件', '可跨项目使用'],
  user: ['个人安装', '可跨项目使用'],
  workspace: ['当前项目', '仅当前项目'],
  codex: ['Codex 兼容', '可跨项目使用'],
};

/**
 * Order decides, since the first word found anywhere in the name wins: "soil-experiment" gets the
 * plant, not the flask. The comparison is case-sensitive, and a name with none of these words gets
 * the sparkle.
 */
const symbolsByWord: [word: string, Icon][] = [
  ['soil', PlantIcon],
  ['experiment', FlaskIcon],
  ['gis', GlobeHemisphereEastIcon],
  ['land', MapTrifoldIcon],
  ['writing', PenNibIcon],
  ['visual', ChartLineIcon],
];

function skillSymbolIcon(name: string) {
  const Sign = symbolsByWord.find(([word]) => name.includes(word))?.[1] ?? SparkleIcon;
  return <Sign />;
}

function SkillText({ skill, onOpenFolder }: { skill: SkillDetail; onOpenFolder?: (id: string) => void }) {
  const { scripts, references, assets } = skill.resources;
  const detail = useRef<HTMLDivElement>(null);
  // A skill that was just installed opens wherever its name sorts.
  useEffect(() => {
    // The parent is the whole list item, so its row comes into view with the detail. With
    // "nearest" nothing moves if the item is already fully visible, and the optional call
    // tolerates a DOM that has no scrollIntoView.
    detail.current?.parentElement?.scrollIntoView?.({ block: 'nearest' });
  }, []);
  return (
    <div ref={detail} className="skill-detail">
      <p>{skill.description}</p>
      <ul className="extension-marks">
        <li>脚本 {scripts}</li>
        <li>参考资料 {references}</li>
        <li>资产 {assets}</li>
      </ul>
      <p className="hint">{skill.path}</p>
      <h4>技能说明</h4>
      <pre className="code extension-text">{skill.instructions}</pre>
      {onOpenFolder && (
        <TextButton onClick={() => onOpenFolder(skill.id)}>
          <FolderOpenIcon />
          打开目录
        </TextButton>
      )}
    </div>
  );
}

export function SkillEntry({ skill, page }: { skill: SkillSummary; page: Skills }) {
  const { id, name, displayName, enabled } = skill;
  // The page holds a single expanded detail, so opening another skill closes this one. Its
  // presence also drives aria-expanded and the caret's label and direction.
  const detail = page.expanded?.id === id ? page.expanded : undefined;
  const [source, reach] = skillSourceLabels[skill.source];
  const toggleDetail = () => page.toggleDetail(skill);
  return (
    <li className="skill-entry">
      <div className="skill-columns">
        <button type="button" className="row" aria-expanded={Boolean(detail)} onClick={toggleDetail}>
          {skillSymbolIcon(name)}
          <span className="label">
            <b>{displayName}</b> <span className="aside">${name}</span>
            <small className="clip" title={skill.shortDescription}>
              {skill.shortDescription}
            </small>
          </span>
        </button>
        <span>
          {source}
          <small>{reach}</small>
        </span>
        <span className="sign">
          {enabled ? '已启用' : '已停用'}
          <EnableSwitch
            name={displayName}
            enabled={enabled}
            busy={page.changingId === id}
            onSwitch={() => page.switchSkill(skill)}
          />
        </span>
        <IconButton label={detail ? '收起详情' : '查看详情'} onClick={toggleDetail}>
          {detail ? <CaretUpIcon /> : <CaretDownIcon />}
        </IconButton>
      </div>
      {detail && <SkillText skill={detail} onOpenFolder={page.openFolder} />}
    </li>
  );
}
