/*
 * Gives filesSaidToBeMade whole answers, mostly Chinese, and compares the paths it returns, order
 * included. Rows that expect an empty list name files that are only read, planned, described or
 * outside the project.
 */
import { expect, test } from 'vitest';
import { filesSaidToBeMade } from './claimed-files.ts';

// In "`a.csv` 已生成，`b.csv` 没有生成。" the first file counts although it precedes the verb, because 已
// follows it; 没有 rules out the second.
test.each([
  ['报告已保存到 `out/报告.docx`，请查收。', ['out/报告.docx']],
  ['图已经生成，在 `out/yield.png`。', ['out/yield.png']],
  ['已经从 raw/a.csv 算出均值，存成 out/mean.csv。', ['out/mean.csv']],
  ['三个文件都存好了：\n\n- `out/a.csv`\n- `out/b.csv`', ['out/a.csv', 'out/b.csv']],
  ['The figure has been saved as out/fig.png.', ['out/fig.png']],
  ['脚本已经在后台重新运行，输出写在 `out/slow.log` 里。', ['out/slow.log']],
  ['跑完了。结果存在 out/mean.csv 里。', ['out/mean.csv']],
  ['图已经放在 `out/yield.png`。', ['out/yield.png']],
  ['`a.csv` 已生成，`b.csv` 没有生成。', ['a.csv']],
  ['它求平均，再标出偏干的地方，结果写到 `out/moisture.csv`。', []],
  ['第四行把结果写入了 `out/x.csv`，改成别的名字即可。', []],
  ['已修改 `plot.R`，它现在会生成 `out/yield.png`。', []],
  ['原始记录放在 raw/a.csv 里，化验结果写在 lab.xlsx 里。', []],
  ['脚本读取 a.csv，求平均，结果写在 `out/mean.csv` 里。', []],
  ['脚本已经在后台运行，结果写在 `out/mean.csv` 里，约十分钟后能看。', []],
  ['文件夹里已存在同名的 a.csv。', []],
  ['已按你写在 需求.docx 里的要求改好。', []],
  ['可以把表另存为 `a.csv`。', []],
  ['已写入 /tmp/a.csv 和 https://a.cn/b.csv。', []],
])('%j says that %j were made', (answer, files) => {
  expect(filesSaidToBeMade(answer)).toEqual(files);
});
