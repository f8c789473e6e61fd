/*
 * Chooses the logo of a model provider by looking for brand words in its id and name. The text is
 * lowercased once, the ordered rule table is searched from the top, and `defaultMark` serves a
 * provider that no rule matches. Some brands have coloured artwork beside the single-colour one,
 * and a request for colour falls back to the latter where there is none. Nothing is stored: the
 * choice is made again on each render.
 */
import anthropic from '@lobehub/icons-static-svg/icons/anthropic.svg';
import bedrock from '@lobehub/icons-static-svg/icons/bedrock.svg';
import bedrockColor from '@lobehub/icons-static-svg/icons/bedrock-color.svg';
import cohere from '@lobehub/icons-static-svg/icons/cohere.svg';
import cohereColor from '@lobehub/icons-static-svg/icons/cohere-color.svg';
import deepseek from '@lobehub/icons-static-svg/icons/deepseek.svg';
import deepseekColor from '@lobehub/icons-static-svg/icons/deepseek-color.svg';
import doubao from '@lobehub/icons-static-svg/icons/doubao.svg';
import doubaoColor from '@lobehub/icons-static-svg/icons/doubao-color.svg';
import gemini from '@lobehub/icons-static-svg/icons/gemini.svg';
import geminiColor from '@lobehub/icons-static-svg/icons/gemini-color.svg';
import groq from '@lobehub/icons-static-svg/icons/groq.svg';
import hunyuan from '@lobehub/icons-static-svg/icons/hunyuan.svg';
import hunyuanColor from '@lobehub/icons-static-svg/icons/hunyuan-color.svg';
import lmStudio from '@lobehub/icons-static-svg/icons/lmstudio.svg';
import minimax from '@lobehub/icons-static-svg/icons/minimax.svg';
import minimaxColor from '@lobehub/icons-static-svg/icons/minimax-color.svg';
import mistral from '@lobehub/icons-static-svg/icons/mistral.svg';
import mistralColor from '@lobehub/icons-static-svg/icons/mistral-color.svg';
import moonshot from '@lobehub/icons-static-svg/icons/moonshot.svg';
import ollama from '@lobehub/icons-static-svg/icons/ollama.svg';
import openai from '@lobehub/icons-static-svg/icons/openai.svg';
import openRouter from '@lobehub/icons-static-svg/icons/openrouter.svg';
import openRouterColor from '@lobehub/icons-static-svg/icons/openrouter-color.svg';
import qwen from '@lobehub/icons-static-svg/icons/qwen.svg';
import qwenColor from '@lobehub/icons-static-svg/icons/qwen-color.svg';
import siliconCloud from '@lobehub/icons-static-svg/icons/siliconcloud.svg';
import siliconCloudColor from '@lobehub/icons-static-svg/icons/siliconcloud-color.svg';
import stepFun from '@lobehub/icons-static-svg/icons/stepfun.svg';
import xai from '@lobehub/icons-static-svg/icons/xai.svg';
import xiaomiMimo from '@lobehub/icons-static-svg/icons/xiaomimimo.svg';
import zhipu from '@lobehub/icons-static-svg/icons/zhipu.svg';
import zhipuColor from '@lobehub/icons-static-svg/icons/zhipu-color.svg';
import type { ProviderConfig } from '../../contracts/settings.ts';
import { classNames } from './class-names.ts';

/**
 * `color` is left out where a brand has only one drawing here, as with groq. Such a mark stays in
 * a single colour even when `colored` is set.
 */
interface ProviderMarkAsset {
  mono: string;
  color?: string;
}

/** The first match wins, so a router stands before the brands that its entries may name. */
const providerBrandRules: [RegExp, ProviderMarkAsset][] = [
  [/deepseek|深度求索/, { mono: deepseek, color: deepseekColor }],
  [/openrouter/, { mono: openRouter, color: openRouterColor }],
  [/anthropic|claude/, { mono: anthropic }],
  [/gemini|google/, { mono: gemini, color: geminiColor }],
  [/moonshot|kimi/, { mono: moonshot }],
  [/qwen|通义|千问|alibaba/, { mono: qwen, color: qwenColor }],
  [/zhipu|chatglm|智谱|glm/, { mono: zhipu, color: zhipuColor }],
  [/doubao|volc|豆包|火山/, { mono: doubao, color: doubaoColor }],
  [/silicon|硅基/, { mono: siliconCloud, color: siliconCloudColor }],
  [/hunyuan|混元|腾讯/, { mono: hunyuan, color: hunyuanColor }],
  [/xiaomi|mimo|小米/, { mono: xiaomiMimo }],
  [/minimax|海螺/, { mono: minimax, color: minimaxColor }],
  [/stepfun|阶跃/, { mono: stepFun }],
  [/(?:^|\s)xai|grok/, { mono: xai }],
  [/mistral/, { mono: mistral, color: mistralColor }],
  [/groq/, { mono: groq }],
  [/ollama/, { mono: ollama }],
  [/cohere/, { mono: cohere, color: cohereColor }],
  [/bedrock|aws/, { mono: bedrock, color: bedrockColor }],
  [/lm\s*studio/, { mono: lmStudio }],
];

/** A provider that names no brand is OpenAI or speaks its protocol. */
const defaultMark: ProviderMarkAsset = { mono: openai };

interface ProviderBrandMarkProps {
  provider: Pick<ProviderConfig, 'id' | 'name'>;
  colored?: boolean;
}

export function ProviderBrandMark({ provider, colored = false }: ProviderBrandMarkProps) {
  // The patterns are lower case and carry no `i` flag, so the text has to be lowercased first. The
  // space between id and name matters too: id "p1" and name "xAI" give "p1 xai", which
  // `(?:^|\s)xai` matches at the start of the name.
  const text = `${provider.id} ${provider.name}`.toLocaleLowerCase('zh-CN');
  // The patterns must stay without a `g` flag: with it, `test` would remember its position between
  // renders and miss every other time.
  const asset = providerBrandRules.find(([pattern]) => pattern.test(text))?.[1] ?? defaultMark;
  // Undefined both when colour is not wanted and when the brand has none, so the `mono` class
  // below goes with the drawing that is really shown.
  const color = colored ? asset.color : undefined;
  // Hidden from screen readers, so the provider's name has to stand in text nearby.
  return (
    <img className={classNames('provider-mark-image', !color && 'mono')} src={color ?? asset.mono} alt="" aria-hidden />
  );
}
