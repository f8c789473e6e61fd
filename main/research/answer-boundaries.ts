// An answer may say what this run's searches verified, never how much literature exists.

/** What a run's searches have shown. */
export interface SearchReach {
  /** Records that reached the formal evidence threshold. */
  verifiedCount: number;
  /** Every source was exhausted, and no record is in conflict. */
  complete?: boolean;
}

const BOUNDARY_NOTE =
  '> 检索边界：本轮自动检索的结果只代表当前查询式和可用通道，不代表客观上不存在其他文献或个人题录。';
const HAS_BOUNDARY_NOTE = /本轮检索的结果只代表|本轮自动检索的结果只代表/;

const CLAIMS_OF_ABSENCE: [RegExp, string][] = [
  [/(?:返回|检索到|检出|查到|命中) *0 *[条篇项](?:文献|论文|记录|题录)?/g, '未取得可用记录'],
  [/(?:共|一共|总计|只有|仅有|仅) *0 *篇(?:论文|文献)?/g, '本轮尚未取得可核验记录'],
  [/(?:没有|无|未找到) *(个人主页(?:\s*[/、或] *ORCID)?|ORCID)/gi, '本轮尚未定位到可核验的$1'],
  [/英文(?:文献)?库[^\n。！？]{0,24}无法区分同名/g, '英文库中的同名记录尚未完成消歧'],
];
const TOTAL_COUNT = /(?:共|一共|总计|只有|仅有|仅) *(\d+) *篇(?:论文|文献)?/g;
/** "并非完整清单" admits the limit, and rewriting it would deny the checks. */
const COMPLETE_LIST = /(?<!(?:不是|非|不代表|不等于|不构成|不能视为)(?:一份)?)完整清单/g;
const PUBLISHED_COUNT = /(?:发了|发表了) *(\d+) *篇/g;

function boundClaimsOfCompleteness(text: string, verifiedCount: number): string {
  // Any other count is a source's own ("该荟萃分析共 126 篇"): calling it verified would make it a false statement.
  const boundCount = (claim: string, count: string) =>
    Number(count) === verifiedCount ? `本轮已核验 ${count} 篇` : claim;
  return text
    .replace(TOTAL_COUNT, boundCount)
    .replace(COMPLETE_LIST, '本轮已核验清单')
    .replace(PUBLISHED_COUNT, boundCount);
}

export function enforceResearchAnswerBoundaries(text: string, { verifiedCount, complete }: SearchReach): string {
  const withoutAbsence = CLAIMS_OF_ABSENCE.reduce((result, [claim, wording]) => result.replace(claim, wording), text);
  const bounded = complete ? withoutAbsence : boundClaimsOfCompleteness(withoutAbsence, verifiedCount);
  return bounded === text || HAS_BOUNDARY_NOTE.test(bounded) ? bounded : `${bounded}\n\n${BOUNDARY_NOTE}`;
}
