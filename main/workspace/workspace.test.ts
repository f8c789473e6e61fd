/*
 * Tries the workspace functions on real temporary folders: first that no path leaves the project
 * folder, then how files are written, listed, previewed, read in chunks and searched. The tests
 * build their own folders and share only constants. Many expectations use toMatchObject, which
 * ignores unlisted fields of an object but demands the same length of an array, so an expected
 * list also proves that nothing else was returned.
 */
import { existsSync, readdirSync, readFileSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { isSafePreviewSvg } from './files/safe-svg.ts';
import { fixture } from './fixtures/documents.ts';
import * as workspace from './workspace.ts';

const MIB = 1024 * 1024;

/**
 * Lays a project next to a folder it must not reach and links the two: out and secret.txt lead to
 * an existing folder and file outside, dangling.txt to an outside file that doesn't exist yet. The
 * link called in stays within the project.
 */
function projectBesideSecrets() {
  const home = temporaryFolder({ 'project/data/a.txt': 'inside', 'outside/sub/secret.txt': 'secret' });
  const root = join(home, 'project');
  symlinkSync(join(home, 'outside'), join(root, 'out'));
  symlinkSync(join(home, 'outside/sub/secret.txt'), join(root, 'secret.txt'));
  symlinkSync(join(home, 'outside/new.txt'), join(root, 'dangling.txt'));
  symlinkSync(join(root, 'data'), join(root, 'in'));
  return { home, root };
}

describe('containment', () => {
  test('no operation leaves the folder, by name or by link', async () => {
    const { home, root } = projectBesideSecrets();
    const operations = [
      workspace.resolveWorkspaceTarget,
      workspace.listWorkspaceFiles,
      workspace.readWorkspaceFile,
      workspace.readWorkspaceFileChunk,
      workspace.readWorkspaceBuffer,
      workspace.deleteWorkspaceFile,
      (folder: string, path: string) => workspace.writeWorkspaceText(folder, path, 'lost'),
    ];
    // The first five leave by their spelling, the last three through links. ../project-2 resolves
    // to a path that begins with the root's own, so comparing the two as bare strings would let it
    // pass.
    const escapes = [
      '../outside/sub/secret.txt',
      'data/../../outside/sub/secret.txt',
      '..\\outside\\sub\\secret.txt',
      '../project-2/a.txt',
      join(home, 'outside/sub/secret.txt'),
      'secret.txt',
      'out',
      'out/sub/secret.txt',
    ];
    for (const operation of operations) {
      for (const path of escapes) await expect(operation(root, path), path).rejects.toThrow('已拒绝');
    }
    // None of these targets exists, so the refusal has to come from the link or from a folder
    // above the target. A write that followed dangling.txt would create outside/new.txt.
    for (const path of ['dangling.txt', 'out/new/deep.txt', 'out/sub/new.txt']) {
      await expect(workspace.writeWorkspaceText(root, path, 'lost'), path).rejects.toThrow('已拒绝变更');
    }
    expect(readdirSync(join(home, 'outside'), { recursive: true })).toHaveLength(2);
    expect(readFileSync(join(home, 'outside/sub/secret.txt'), 'utf8')).toBe('secret');
    // The link is found by its own name, but its content isn't searched and out isn't entered, or
    // there would be more hits.
    expect(await workspace.searchWorkspace(root, 'secret')).toMatchObject([{ path: 'secret.txt', matchKind: 'name' }]);
  });

  test.runIf(process.platform === 'linux')('a folder whose name differs only in case is outside', () => {
    expect(() => workspace.resolveWithinRoot('/a/project', '../Project/x')).toThrow('路径超出');
  });

  test('path keys fold case only where disks do', () => {
    const folds = (platform: NodeJS.Platform) =>
      workspace.pathKey('A.csv', platform) === workspace.pathKey('./a.csv', platform);
    expect([folds('linux'), folds('darwin'), folds('win32')]).toEqual([false, true, true]);
  });

  test('a link that stays inside is followed by readers, and so is a linked root', async () => {
    const { home, root } = projectBesideSecrets();
    symlinkSync(root, join(home, 'alias'));
    expect(await workspace.listWorkspaceFiles(join(home, 'alias'), 'in')).toMatchObject([{ path: 'data/a.txt' }]);
    expect(String(await workspace.readWorkspaceBuffer(join(home, 'alias'), join(root, 'data/a.txt')))).toBe('inside');
    // Writing is stricter than reading: a link in the path is refused even when it ends inside the
    // project.
    await expect(workspace.writeWorkspaceText(root, 'in/new.txt', '')).rejects.toThrow('目标路径包含符号链接');
  });
});

test('files are written, read within a limit and deleted', async () => {
  const root = temporaryFolder({ big: Buffer.alloc(3 * MIB) });
  expect(await workspace.writeWorkspaceText(root, 'new\\deep/土.txt', '土')).toEqual({
    path: 'new/deep/土.txt',
    bytes: 3,
  });
  // Two leading dots are part of an ordinary name here, so refusing whatever starts with them
  // would go too far.
  await workspace.writeWorkspaceText(root, '..notes', 'n');
  expect(await workspace.deleteWorkspaceFile(root, '..notes')).toEqual({ path: '..notes' });
  expect(existsSync(join(root, '..notes'))).toBe(false);
  await expect(workspace.readWorkspaceBuffer(root, 'big', 2 * MIB)).rejects.toThrow('文件超过允许的 2 MB 上限。');
  await expect(workspace.writeWorkspaceText(root, 'new', '')).rejects.toThrow('目标不是可写入的普通文件。');
  await expect(workspace.deleteWorkspaceFile(root, 'new')).rejects.toThrow('目标不是可删除的普通文件。');
});

test('a listing puts folders first, then pinyin and numbers in order', async () => {
  // By code point 图 would precede 氮; by pinyin, dan comes before tu. Between the two pictures the
  // number decides, 2 before 10.
  const root = temporaryFolder({ '图10.PNG': '', '图2.png': '', '氮.txt': 'n', '.git': '', '资料/a': '' });
  symlinkSync(join(root, 'gone'), join(root, 'broken'));
  expect(await workspace.listWorkspaceFiles(root)).toMatchObject([
    { name: '资料', type: 'directory', hasChildren: true },
    { name: '.git', hidden: true, extension: '' },
    { name: '氮.txt', size: 1 },
    { name: '图2.png' },
    { name: '图10.PNG', extension: '.png' },
  ]);
  // The count is 6 where the listing has five entries, because it includes the broken link. An
  // empty file called .git doesn't make the folder a repository.
  expect(await workspace.getWorkspaceInfo(root)).toMatchObject({ path: root, itemCount: 6, isGitRepository: false });
});

describe('previews', () => {
  // The rows named one and two mark the border between text and binary: one control character in
  // 100 is accepted, two are not. The a.png row shows that the name decides, since x is no PNG.
  test.each<[string, string | Buffer, object]>([
    ['a.py', '', { kind: 'text', language: 'python', content: '', sha256: expect.stringMatching(/^e3b0c442/) }],
    ['zeros.txt', Buffer.alloc(9), { kind: 'text' }],
    ['one', `\x01${'a'.repeat(99)}`, { kind: 'text', language: 'text' }],
    ['two', `\x01\x01${'a'.repeat(98)}`, { kind: 'binary' }],
    [
      'a.xls',
      Buffer.from('d0cf11e0a1b11ae10000', 'hex'),
      { kind: 'binary', message: expect.stringContaining('另存为') },
    ],
    ['a.png', 'x', { kind: 'image', dataUrl: 'data:image/png;base64,eA==' }],
    ['big.png', Buffer.alloc(8 * MIB + 1), { kind: 'binary', message: '图片超过 8 MB，请使用系统应用打开。' }],
    ['a.svg', '<svg onload="x()"></svg>', { kind: 'binary' }],
    ['a.pptx', fixture('trial.pptx'), { language: 'PPTX · 3 幻灯片', document: { title: '土壤肥力评价' } }],
  ])('%s', async (name, content, expected) => {
    expect(await workspace.readWorkspaceFile(temporaryFolder({ [name]: content }), name)).toMatchObject(expected);
  });

  // References within the drawing and embedded PNG data pass; addresses elsewhere and embedded SVG
  // don't. Capitals, stray spaces and missing quotes are there because a pattern for the usual
  // spelling alone would miss them.
  test.each([
    ['<use href="#a" fill="url( \'#b\' )"/><animateTransform/><image href="data:image/png;base64,AA=="/>', true],
    ['<text>only one</text>', true],
    ['< SCRIPT/>', false],
    ['<style/>', false],
    ['<g onClick ="x"/>', false],
    ["<use xlink:href='http://x/y'/>", false],
    ['<image href="data:image/svg+xml;base64,AA"/>', false],
    ['<g fill="url(other.svg#a)"/>', false],
    ['<a href=javascript :x />', false],
  ])('SVG holding %s is safe: %s', (content, isSafe) => {
    expect(isSafePreviewSvg(`<svg>${content}</svg>\n`)).toBe(isSafe);
  });

  test('a large text is cut in its preview, refused whole, and read in chunks', async () => {
    const root = temporaryFolder({ 'a.log': '土'.repeat(MIB), 'a.tif': '', raw: '\0' });
    const preview = await workspace.readWorkspaceFile(root, 'a.log');
    expect([preview.kind === 'text' && preview.truncated, 'sha256' in preview]).toEqual([true, false]);
    await expect(workspace.readWorkspaceText(root, 'a.log')).rejects.toThrow('文件超过 2 MB');

    const chunk = (offset: number, bytes = 4096, path = 'a.log') =>
      workspace.readWorkspaceFileChunk(root, path, offset, bytes);
    // 4096 bytes hold 1365 characters of three bytes and one byte more, which is left for the next
    // chunk: 3 + 1365 × 3 = 4098.
    expect(await chunk(3)).toMatchObject({ nextOffset: 4098, eof: false, content: '土'.repeat(1365) });
    // Offset 1 is inside the first character, so its two remaining bytes are skipped. Between 3
    // and 4097 there is room for 1364 whole characters, which end at 4095.
    expect(await chunk(1)).toMatchObject({ nextOffset: 4095, content: '土'.repeat(1364) });
    expect(await chunk(3 * MIB)).toMatchObject({ bytesRead: 0, eof: true });
    await expect(chunk(3 * MIB + 1)).rejects.toThrow('offset 超出文件末尾。');
    await expect(chunk(-1)).rejects.toThrow('非负安全整数');
    await expect(chunk(0, 4095)).rejects.toThrow('4 KB–2 MB');
    await expect(chunk(0, 4096, 'a.tif')).rejects.toThrow('专业数据工具');
    await expect(chunk(0, 4096, 'raw')).rejects.toThrow('所选区段');
  });
});

/** Rows of figures, a Chinese one and more figures, as programs on a Chinese Windows save them. */
const longTable = `${'7439.4,'.repeat(700)}\n${'7439.4\n'.repeat(9_000)}施氮,7439.4\n${'7439.4\n'.repeat(900)}`;
/**
 * Only the GB18030 table has no byte order mark. Its bytes outside ASCII, the four for 施氮, stand
 * 67,901 bytes in, so its beginning alone doesn't reveal the encoding.
 */
const storedTables = [
  ['utf-16', Buffer.from(`\uFEFF${longTable}`, 'utf16le')],
  ['gb18030', Buffer.from(longTable.replace('施氮', '\xca\xa9\xb5\xaa'), 'latin1')],
  ['utf-8-sig', Buffer.from(`\uFEFF${longTable}`)],
] as const;

test.each(storedTables)(
  'a table in %s is previewed, found, and read in chunks that tear nothing',
  async (encoding, bytes) => {
    const root = temporaryFolder({ 'a.csv': bytes });
    expect(await workspace.readWorkspaceFile(root, 'a.csv')).toMatchObject({ encoding, content: longTable });
    expect(await workspace.searchWorkspace(root, '施氮')).toMatchObject([{ line: 9_002, preview: '施氮,7439.4' }]);
    let content = '';
    for (let offset: number | undefined = 0; offset !== undefined; ) {
      // An odd size can't hold whole UTF-16 units, and the first row, 4,900 characters long, is
      // larger than a chunk, so the first cut falls inside a row.
      const chunk = await workspace.readWorkspaceFileChunk(root, 'a.csv', offset, 4097);
      // Once the wide row is done, a chunk must begin with a whole row and end after one.
      if (content.includes('\n')) expect(chunk.content).toMatch(/^(施氮,)?7439\.4\n[^]*\n$/);
      content += chunk.content;
      offset = chunk.nextOffset;
    }
    expect(content).toBe(longTable);
  },
);

test('a chunk that meets a long line goes on into it, and still tears no figure', async () => {
  // The only line break is the second byte, so a cut at the last line break would return almost
  // nothing. The pattern wants over 4,000 characters and an end after a whole number or pair.
  const root = temporaryFolder({ 'a.geojson': `{\n"name":"地块",${'[6.02651882,50.17766953],'.repeat(400)}` });
  const { content } = await workspace.readWorkspaceFileChunk(root, 'a.geojson', 0, 4096);
  expect(content).toMatch(/^\{\n"name":"地块",[^]{4000,}(6\.02651882|\]),$/);
});

test('a chunk may begin within a character', async () => {
  // Offset 1 is the second byte of 施. Read from there, it would pair with the first byte of 氮 and
  // garble the text, so it is skipped.
  const root = temporaryFolder({ 'a.txt': Buffer.from('\xca\xa9\xb5\xaa,1\n'.repeat(9), 'latin1') });
  expect(await workspace.readWorkspaceFileChunk(root, 'a.txt', 1)).toMatchObject({
    content: `氮,1\n${'施氮,1\n'.repeat(8)}`,
  });
});

describe('search', () => {
  test('finds names, text and documents, breadth first', async () => {
    // The unreadable docx, the .bin file and node_modules yield nothing. The Markdown file has two
    // matching lines, but only the first is reported, cut to 48 characters before the match.
    const root = temporaryFolder({
      'a/小麦.md': `一\r\n${'x'.repeat(100)}小麦\r\n小麦`,
      'b.pdf': fixture('printed.pdf'),
      'broken.docx': '小麦',
      'c.bin': '小麦',
      README: '小麦',
      'node_modules/x.txt': '小麦',
    });
    expect(await workspace.searchWorkspace(root, ' 小麦 ')).toMatchObject([
      { path: 'b.pdf', line: 1, preview: '冬小麦试验' },
      { path: 'README', matchKind: 'content' },
      { path: 'a/小麦.md', matchKind: 'name' },
      { path: 'a/小麦.md', line: 2, preview: `${'x'.repeat(48)}小麦` },
    ]);
    expect(await workspace.searchWorkspace(join(root, 'missing'), ' ')).toEqual([]);
  });

  test.each(['土壤 PH (1:2.5)', 'ÄCKER', 'ph ('])(
    'finds %s in any case, up to the end of a 1 MiB file',
    async (query) => {
      const line = '\n土壤 pH (1:2.5) Äcker';
      // Fills up by bytes, not characters, as Ä takes two, so the match ends exactly at the limit.
      // c.txt is one byte longer and is passed over.
      const ofSize = (bytes: number) => 'x'.repeat(bytes - Buffer.byteLength(line)) + line;
      const root = temporaryFolder({ 'a.txt': ofSize(MIB), 'b.txt': 'xx', 'c.txt': ofSize(MIB + 1), 'd.txt': line });
      expect((await workspace.searchWorkspace(root, query)).map(({ path }) => path)).toEqual(['a.txt', 'd.txt']);
    },
  );

  test('trusts the cached text of a document only while its size and time stand', async () => {
    const document = fixture('trial.docx');
    const root = temporaryFolder();
    const hitsAfterWriting = async (content: Buffer, time: number) => {
      writeFileSync(join(root, 'a.docx'), content);
      utimesSync(join(root, 'a.docx'), time, time);
      return (await workspace.searchWorkspace(root, '夏玉米')).length;
    };
    const garbage = Buffer.alloc(document.length);
    // The garbage is as long as the document. With the time unchanged too, the second search still
    // answers from the cache; the new time forces a fresh read, which finds nothing.
    const hits = [
      await hitsAfterWriting(document, 1),
      await hitsAfterWriting(garbage, 1),
      await hitsAfterWriting(garbage, 2),
    ];
    expect(hits).toEqual([1, 1, 0]);
  });

  test('stops at 160 hits and at 5,000 files', async () => {
    // File n holds N, its number and a semicolon, so n5000; matches one content and no name. The
    // 5,001st file is past the limit and isn't found.
    const root = temporaryFolder(
      Object.fromEntries(Array.from({ length: 5001 }, (_, n) => [`${n + 1}.txt`, `N${n + 1};`])),
    );
    const count = async (query: string) => (await workspace.searchWorkspace(root, query)).length;
    expect([await count('1'), await count('n5000;'), await count('n5001;')]).toEqual([160, 1, 0]);
  });
});
