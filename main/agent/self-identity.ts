/*
 * Chooses between two fixed introductions by exact comparison, so every profile other than the
 * general one gets the agricultural text.
 */
import { GENERAL_PROFILE } from '../../contracts/settings.ts';

export function selfIdentityAnswer(professionalProfile: string): string {
  return professionalProfile === GENERAL_PROFILE
    ? '我是 Quillfen，一名通用智能工作助手。我可以处理信息检索、分析推理、文件与代码工作、写作和任务执行；只有在任务明确涉及某个专业领域时，才会采用对应的术语、方法与证据标准。'
    : '我是 Quillfen，一名专注于农业、土壤、植物营养与施肥、农业地理信息和国土空间研究的专业工作助手。我也能处理试验设计、数据分析、学术写作、科研绘图、PPT、海报和专业报告。';
}
