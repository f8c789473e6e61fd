/*
 * Sorts a failure by the wording of its message alone and pairs the category with advice in
 * Chinese. The patterns are tried in order, and a message that fits none becomes `unknown`, so
 * there is an answer for any text.
 */
import type { RetrievalErrorCategory } from '../../../contracts/retrieval.ts';

const ADVICE: Record<RetrievalErrorCategory, string> = {
  timeout: '该来源本轮超时；批量检索会熔断并由其他来源继续，可稍后单独重试。',
  'rate-limit': '该来源触发限流；本轮不再重复等待，可配置 API Key 或稍后重试。',
  unconfigured: '当前未配置该订阅库连接器；已保留可点击入口，不计作内容检索失败。',
  access: '该来源需要合法登录、校园网/VPN 或机构连接器；不代表没有文献。',
  server: '来源服务端暂时异常；其他独立来源继续。',
  network: '网络、代理或 DNS 未完成请求；其他来源继续，可检查 VPN/代理后重试。',
  unknown: '该来源未成功返回，已保留原始错误并由其他来源继续。',
};

/** The first match decides. A missing connector's own message speaks of a login, so it is tested before `access`. */
const SIGNS: [RetrievalErrorCategory, RegExp][] = [
  ['timeout', /abort|timeout|timed out|超时/i],
  ['rate-limit', /\b429\b|rate.?limit|too many|限流|频率/i],
  ['unconfigured', /未发现.*可读/],
  ['access', /\b40[13]\b|unauthori|forbidden|登录|授权|许可|订阅/i],
  ['unconfigured', /未配置|connector|endpoint/i],
  ['server', /\b5\d\d\b|server|服务端/i],
  ['network', /fetch failed|net::err_|network|econn|enotfound|dns|网络/i],
];

/**
 * Order settles mixed messages: `403 rate limit` is a rate limit, because that pattern stands
 * before the one for 403.
 */
export function researchFailure(message: string): { errorCategory: RetrievalErrorCategory; advice: string } {
  const [errorCategory] = SIGNS.find(([, sign]) => sign.test(message)) ?? (['unknown'] as const);
  return { errorCategory, advice: ADVICE[errorCategory] };
}
