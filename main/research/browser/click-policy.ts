// Which controls the agent may operate: those that only read.

export interface ClickTarget {
  label: string;
  /** All that the element says of itself: the label may come from a harmless title of a button that says otherwise. */
  texts: string[];
  /** Empty for what is no link. */
  href: string;
  disabled: boolean;
}

const unsafeAction =
  /删除|移除|注销|退出登录|购买|下单|支付|付款|转账|发送|发布|提交申请|报名|预约|确认订单|delete|remove|logout|purchase|buy|pay|transfer|send|publish|submit application|place order/i;
/** Latin words count only at a word's start: "Submit review" is no "view". */
const safeButtonAction =
  /搜索|检索|查询|查找|下一页|上一页|翻页|更多|展开|收起|筛选|过滤|排序|查看|详情|打开|继续阅读|(?<![a-z])(?:search|find|next|previous|more|expand|collapse|filter|sort|view|details|open|read)/i;

/** A longer text is that of a card, where such words tell what it is about. */
const MAX_CAPTION_CHARS = 20;

/** Many Chinese sites set the two characters of a button apart. */
const withoutHanBlanks = (text: string) => text.replace(/(?<=\p{Script=Han})\s+(?=\p{Script=Han})/gu, '');

/** Refuses what may not be clicked, and gives the address that the click leads to: empty for a button or a script. */
export function permittedAddress({ label, texts, href, disabled }: ClickTarget): string {
  if (disabled) throw new Error('目标元素当前不可点击。');
  const captions = texts.filter(({ length }) => length <= MAX_CAPTION_CHARS);
  if ([label, ...captions, href].some((text) => unsafeAction.test(withoutHanBlanks(text)))) {
    throw new Error('受控研究浏览器拒绝可能产生账户、发布、购买、支付或删除副作用的点击。');
  }
  const address = /^javascript:/i.test(href) ? '' : href;
  if (!address && !safeButtonAction.test(withoutHanBlanks(label))) {
    throw new Error('该按钮不是可确认的搜索、筛选、分页、展开或只读导航动作，已拒绝自动点击。');
  }
  return address;
}
