import { spawnSync } from 'node:child_process';
import { existsSync, readdirSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { builtinSkillPresets } from '../../renderer/kit/skill-presets.ts';
import { appFolder } from '../base/app-folder.ts';
import { BUILT_IN_TOOL_NAMES } from '../tools/tool-names.ts';
import { PluginRegistry } from './plugins.ts';
import { keywordGroups } from './skills/keywords.ts';
import { parseSkillMarkdown } from './skills/skill-file.ts';
import { triggerScore } from './skills.ts';
import { openSkills, skillText } from './testing/test-skills.ts';

describe('discovery', () => {
  test.skipIf(process.platform === 'win32')('neither a huge file nor a link to a pipe is read', async () => {
    const { registry, root, work } = openSkills({
      'user/huge/SKILL.md': skillText('huge', '土'.repeat(400_000)),
      'user/piped/SKILL.md': skillText('piped'),
      'user/piped/agents/other.yaml': '',
    });
    spawnSync('mkfifo', [join(root, 'pipe')]);
    symlinkSync(join(root, 'pipe'), join(root, 'user/piped/agents/openai.yaml'));
    expect(await registry.list(work)).toMatchObject([{ displayName: 'Piped' }]);
  });

  test('the nearest source hides the others, also while it is disabled; states outlive a restart', async () => {
    const { registry, reopen, work } = openSkills({
      'work/.codex/skills/a/SKILL.md': skillText('soil', '# 丙'),
      'builtin/soil/SKILL.md': skillText('soil'),
      'plugins/kit/skills/x/SKILL.md': skillText('field-notes'),
      'plugins/kit/skills/x/agents/openai.yaml': 'interface:\n  display_name: "\uFFFD"\n  short_description: \'简\'',
      'plugins/kit/skills/x/scripts/a/b.py': '',
      'plugins/kit/skills/x/inner/SKILL.md': skillText('inner'),
      'user/1/2/3/4/5/SKILL.md': skillText('deep'),
      'user/broken/SKILL.md': 'no front matter',
      'state.json': '{"version":2,"disabled":["plugin:field-notes"]}',
    });
    await registry.initialize();
    expect(await registry.list(work)).toMatchObject([
      { id: 'workspace:soil', displayName: '丙' },
      {
        id: 'plugin:field-notes',
        displayName: 'Field Notes',
        shortDescription: '简',
        enabled: true,
        resources: { scripts: 1 },
      },
    ]);
    const records = [
      { id: 'workspace:soil', enabled: true },
      { id: 'workspace:soil', enabled: false },
      { id: 1 },
      null,
    ];
    expect(await registry.applyEnabledStates(records)).toBe(1);
    expect((await reopen().list(work)).map(({ enabled }) => enabled)).toEqual([false, true]);
    await expect(registry.read('builtin:soil', work)).rejects.toThrow('已被更高优先级的同名 Skill 覆盖');
    await expect(registry.readReference('soil', 'a.md', work)).rejects.toThrow('已禁用');
    expect((await registry.contextForPrompt('$soil', '', work)).names).toEqual([]);
  });

  test('a listing is kept for five seconds', async () => {
    const { registry, root, clock, work } = openSkills({ 'user/a/SKILL.md': skillText('a') });
    await registry.list(work);
    rmSync(join(root, 'user'), { recursive: true });
    expect(await registry.list(work)).toHaveLength(1);
    clock.now = 5_000;
    expect(await registry.list(work)).toEqual([]);
  });

  test.each([
    ['---\r\nname: "a"\r\ndescription: >-\r\n  一\r\n  二\r\nother: 1\r\n---\r\n正文', '一 二'],
    ["---\nname: a\ndescription: 'it''s: fine'\n---\n正文", "it's: fine"],
    ['---\nname: a\ndescription: |\n  一\n\n  二\n---\n\n正文\n', '一\n\n二'],
  ])('reads %j', (text, description) => {
    expect(parseSkillMarkdown(text)).toEqual({ name: 'a', description, instructions: '正文' });
  });
});

describe('installing', () => {
  test('a skill goes under its own name, once', async () => {
    const { registry, root, work } = openSkills({
      'any/SKILL.md': skillText('notes'),
      'bad/SKILL.md': skillText('Notes'),
    });
    await registry.list(work);
    expect(await registry.installFromFolder(join(root, 'any'))).toMatchObject({
      id: 'user:notes',
      path: join(root, 'user/notes'),
    });
    await expect(registry.installFromFolder(join(root, 'any'))).rejects.toThrow('Skill 已存在：notes');
    await expect(registry.installFromFolder(join(root, 'bad'))).rejects.toThrow('Skill 名称必须使用');
    expect(await registry.list(work)).toHaveLength(1);
  });

  test.skipIf(process.platform === 'win32')('a copy that fails leaves nothing (needs mkfifo)', async () => {
    const { registry, root } = openSkills({ 'any/SKILL.md': skillText('notes') });
    spawnSync('mkfifo', [join(root, 'any/pipe')]);
    await expect(registry.installFromFolder(join(root, 'any'))).rejects.toThrow('FIFO');
    expect(readdirSync(join(root, 'user'))).toEqual([]);
  });
});

test('references are read or excerpted, and only inside their folder', async () => {
  const lines = Array.from({ length: 20 }, (_, index) => ([9, 11].includes(index) ? `${index + 1} Urea` : index + 1));
  const { registry, root, work } = openSkills({
    'user/a/SKILL.md': skillText('a'),
    'user/a/references/t/rates.csv': lines.join('\r\n'),
    'user/a/references/long.md': 'x'.repeat(3_000),
    'user/b/SKILL.md': skillText('b'),
    'secret.md': '',
  });
  symlinkSync(join(root, 'secret.md'), join(root, 'user/a/references/link.md'));
  symlinkSync(root, join(root, 'user/b/references'), 'junction');
  expect(await registry.readReference('a', 'References\\t\\rates.csv', work, { query: ' urea ' })).toMatchObject({
    path: 'references/t/rates.csv',
    matches: 2,
    content: '…\n1\n…\n8\n9\n10 Urea\n11\n12 Urea\n13\n14',
  });
  expect(await registry.readReference('a', 'long.md', work, { maxChars: 1 })).toMatchObject({
    content: 'x'.repeat(2_000),
    truncated: true,
  });
  await expect(registry.readReference('a', '../SKILL.md', work)).rejects.toThrow('路径无效');
  await expect(registry.readReference('a', 'a.pdf', work)).rejects.toThrow('格式不允许');
  await expect(registry.readReference('a', 'link.md', work)).rejects.toThrow('普通文件');
  await expect(registry.readReference('b', 'secret.md', work)).rejects.toThrow('普通文件');
});

describe('matching', () => {
  test.each([
    ['code-review', '$code-review', '', 1_508],
    ['code-review', '用显示名和 Python', '', 508],
    ['agricultural-gis-analysis', 'GIS 制图', '农业遥感与空间分析', 60],
    ['soil-third-survey-report', '土壤三普', '土壤与植物营养', 300],
    ['constructor', '你好', '土壤', 0],
  ])('%s scores on %j', (name, prompt, profile, score) => {
    expect(triggerScore({ name, displayName: '显示名', description: 'python 和 R' }, prompt, profile)).toBe(score);
  });

  test('the three best share the budget', async () => {
    const files = ['aa', 'bb', 'cc', 'dd'].map((name) => [
      `user/${name}/SKILL.md`,
      skillText(name, '文'.repeat(20_000)),
    ]);
    const { registry, root, work } = openSkills(Object.fromEntries(files));
    const { names, text } = await registry.contextForPrompt('aa bb cc $dd', '', work);
    expect(names).toEqual(['dd', 'aa', 'bb']);
    expect(text.match(/文+/g)?.map(({ length }) => length)).toEqual([12_000, 12_000, 6_000]);
    expect(text).toContain(
      `明确要求：\n\n<skill name="dd" source="user" path=${JSON.stringify(join(root, 'user/dd'))}>\n文`,
    );
  });
});

test('the shipped skills are those of the keyword table, and name only tools and references that exist', async () => {
  const builtinPluginRoot = join(appFolder, 'plugins-builtin');
  const { registry, root, work } = openSkills({}, { builtinRoot: join(appFolder, 'skills'), builtinPluginRoot });
  const skills = await registry.list(work);
  expect(skills.map(({ name }) => name).sort()).toEqual([...keywordGroups.keys()].sort());
  for (const { id, displayName, description } of builtinSkillPresets) {
    expect(await registry.read(id, work)).toMatchObject({ displayName, description });
  }
  for (const { id, path, description } of skills) {
    const { instructions } = await registry.read(id, work);
    expect(description).not.toMatch(/[a-z]{4}/i);
    expect(instructions.length).toBeLessThanOrEqual(10_000);
    for (const [, tool] of instructions.matchAll(/`([a-z_]+)`/g)) expect(BUILT_IN_TOOL_NAMES).toContain(tool);
    for (const [, file = ''] of instructions.matchAll(/`([\w-]+\.md)`/g))
      expect(existsSync(join(path, 'references', file))).toBe(true);
  }
  const toolkits = await new PluginRegistry({
    managedRoot: root,
    codexRoot: root,
    builtinRoot: builtinPluginRoot,
  }).list();
  expect(toolkits.map(({ skillCount }) => skillCount)).toEqual(Array(8).fill(2));
});
