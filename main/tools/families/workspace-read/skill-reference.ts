/*
 * Lets the model read a reference text that belongs to a skill, through a service supplied in the
 * tool context. The tool checks the arguments, passes them on as one request and returns the
 * answer unchanged as JSON. Finding the file, picking out matches and cutting to length are the
 * service's work.
 */
import { shownText } from '../../activity-card.ts';
import { integerArgument, stringArgument } from '../../arguments.ts';
import { defineTool, requireService } from '../../define-tool.ts';
import { integer, objectSchema, text } from '../../schema.ts';

const MIN_CHARS = 2_000;
const MAX_CHARS = 120_000;

export const readSkillReference = defineTool({
  name: 'read_skill_reference',
  description:
    '读取已启用 Skill 自带的专业参考资料；当 Skill 的说明要求查阅其 references 时使用。只能访问该 Skill 的 references 目录，不能读取原始专著或任意本地文件；提供 query 时只提取命中的行及其上下文。',
  parameters: objectSchema(
    {
      skill: text('Skill 名称，例如 soil-fertility-research'),
      path: text('该 Skill 的 references 下的相对路径，例如 recommendation-methods.md'),
      query: text('可选的精确关键词；返回命中的行及相邻上下文'),
      maxChars: integer('返回内容的字符上限，默认 60000', { minimum: MIN_CHARS, maximum: MAX_CHARS }),
    },
    ['skill', 'path'],
  ),
  card: (args) => ({
    label: '读取专业 Skill 参考资料',
    kind: 'read',
    detail: `${shownText(args.skill, 'Skill 待核验')} · ${shownText(args.path, '资料路径待核验')}`,
  }),
  async run(args, { services }) {
    // Asked for before the arguments are read, so a missing service is reported first, whatever
    // the arguments are.
    const read = requireService(services.readSkillReference, '当前运行环境未启用 Skill 参考资料读取服务。');
    // An empty query becomes undefined, so that it counts as no query, both in the request and in
    // the detail line.
    const request = {
      skill: stringArgument(args, 'skill'),
      path: stringArgument(args, 'path'),
      query: stringArgument(args, 'query', false) || undefined,
      maxChars: integerArgument(args, 'maxChars', MIN_CHARS, MAX_CHARS),
    };
    const reference = await read(request);
    // The number of hits is shown just for a query; if the answer gives none, it reads as 0.
    const matches = request.query ? ` · 命中 ${reference.matches ?? 0} 处` : '';
    return {
      output: JSON.stringify(reference),
      label: '完成专业 Skill 参考资料读取',
      detail: `${reference.skill} · ${reference.path}${matches}${reference.truncated ? ' · 已截断' : ''}`,
      kind: 'read',
    };
  },
});
