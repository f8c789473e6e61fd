// Fonts draw a character and the radical of the same shape with one glyph, and PDFs printed by browsers often map that
// glyph back to the radical: 小⻨ for 小麦. Such text looks right and is never found.

/** Each radical followed by its character, where Unicode normalisation gives none or not the simplified one. */
const RADICAL_PAIRS = `
  ⺦丬 ⺃乚 ⺂乛 ⻲亀 ⺅亻 ⺉刂 ⻧卤 ⺐尢 ⺏尣 ⺒巳 ⺓幺 ⺕彐 ⺔彑 ⺖忄 ⼾户 ⺘扌 ⺙攵 ⻫斉 ⺛旡 ⺞歺 ⺠民 ⺡氵
  ⺣灬 ⺤爫 ⺨犭 ⺭礻 ⻯竜 ⺯糹 ⺰纟 ⺱罓 ⺹耂 ⺺肀 ⺾艹 ⻂衤 ⻅见 ⻆角 ⻈讠 ⻉贝 ⻋车 ⻌辶 ⻐钅 ⻑長 ⻒镸 ⻓长
  ⻔门 ⻖阝 ⻘青 ⻙韦 ⻚页 ⻛风 ⻜飞 ⻝食 ⻟飠 ⻠饣 ⻢马 ⻣骨 ⻤鬼 ⻥鱼 ⻦鸟 ⻨麦 ⻩黄 ⻪黾 ⻬齐 ⻮齿 ⻰龙 ⻱龜`;

const characterByRadical = new Map(
  RADICAL_PAIRS.trim()
    .split(/\s+/)
    .map((pair) => [pair.charAt(0), pair.charAt(1)]),
);

/** Nothing else changes: normalising the whole text would turn m² into m2. */
export function withoutRadicals(text: string): string {
  return text.replace(/[\u2e80-\u2fdf]/g, (radical) => characterByRadical.get(radical) ?? radical.normalize('NFKC'));
}
