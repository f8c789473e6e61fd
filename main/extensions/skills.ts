// Skills: folders of instructions that a run is given when its prompt calls for them.

export { type SkillContext, triggerScore } from './skills/matching.ts';
export { SkillRegistry, type SkillRoots } from './skills/registry.ts';
