/*
 * Loads a task's skills and carries out reading, switching, installing and folder opening for the
 * skills page. With the desktop bridge the answers come from there; without it, presets, a made-up
 * detail and local switching stand in. Failures end up as toasts instead of rejections, so callers
 * can start the work and forget it.
 */
import { useEffect, useState } from 'react';
import type { DesktopBridge } from '../../../../contracts/bridge.ts';
import type { SkillDetail, SkillSummary } from '../../../../contracts/extensions.ts';
import { builtinSkillPresets, failureText, type ShowToast } from '../../../kit/kit.ts';
import { useLatestRequest, useLoaded } from '../../pieces/pieces.ts';

function demoDetail(skill: SkillSummary): SkillDetail {
  const procedure = '按专业流程核查输入、方法、证据、单位、不确定性和交付质量。';
  return { ...skill, instructions: `# ${skill.displayName}\n\n${skill.description}\n\n${procedure}` };
}

export type Skills = ReturnType<typeof useSkills>;

export function useSkills(taskId: string, onToast: ShowToast) {
  const bridge: DesktopBridge | undefined = window.quillfen;
  // The fallback applies when there is no bridge; a rejected listSkills remains an error and
  // reaches the effect below.
  const list = useLoaded(taskId, async () => bridge?.listSkills(taskId) ?? builtinSkillPresets, '读取技能失败');
  const [expanded, setExpanded] = useState<SkillDetail>();
  const [changingId, setChangingId] = useState<string>();
  const [isInstalling, setInstalling] = useState(false);
  const beginReading = useLatestRequest();
  const skills = list.value ?? [];

  useEffect(() => {
    if (list.error) onToast(list.error, 'failure');
  }, [list.error, onToast]);

  // The returned promise resolves even after a failure, which is why the then calls below reset
  // their busy flags on either outcome.
  const attempt = (fallback: string, work: () => Promise<unknown>) =>
    work().catch((error: unknown) => onToast(failureText(error, fallback), 'failure'));

  const expand = (skill: SkillSummary) =>
    attempt('读取技能失败', async () => {
      // Taken before the wait, so if A is clicked and then B, a late answer for A no longer
      // replaces B.
      const isLatest = beginReading();
      const detail = (await bridge?.readSkill(skill.id, taskId)) ?? demoDetail(skill);
      if (isLatest()) setExpanded(detail);
    });

  return {
    skills,
    loading: list.loading,
    reload: list.reload,
    expanded,
    changingId,
    isInstalling,
    toggleDetail: (skill: SkillSummary) => (expanded?.id === skill.id ? setExpanded(undefined) : void expand(skill)),
    switchSkill({ id, enabled }: SkillSummary) {
      setChangingId(id);
      void attempt('更新技能失败', async () => {
        const answered = await bridge?.setSkillEnabled(id, !enabled, taskId);
        // A bridge answer replaces the whole list; without one only this skill's flag is flipped
        // in a copy.
        list.replace(answered ?? skills.map((skill) => (skill.id === id ? { ...skill, enabled: !enabled } : skill)));
      }).then(() => setChangingId(undefined));
    },
    install() {
      if (!bridge) return onToast('桌面版可从本地文件夹安装技能');
      setInstalling(true);
      void attempt('安装技能失败', async () => {
        const installed = await bridge.installSkill();
        if (!installed) return;
        // The list is reread before expanding, because the detail is rendered inside the new
        // skill's own entry.
        list.replace(await bridge.listSkills(taskId));
        onToast(`已安装技能：${installed.displayName}`);
        await expand(installed);
      }).then(() => setInstalling(false));
    },
    openFolder:
      bridge &&
      ((id: string) =>
        void attempt('打开目录失败', async () => {
          // A failure to open arrives as returned text, so it is thrown to reach the same toast as
          // a rejection.
          const failure = await bridge.openSkillFolder(id, taskId);
          if (failure) throw new Error(failure);
        })),
  };
}
