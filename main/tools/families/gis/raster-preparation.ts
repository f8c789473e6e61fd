/** The way past a refusal that no GIS tool opens, as the descriptions tell it. */
export function preparationAdvice(step: string, command: string): string {
  return `${step}：装有 rasterio 或 terra 且文件不超过 64 MB 时，用 run_statistical_analysis 的脚本；否则给用户写出参数完整的 ${command} 命令。`;
}
