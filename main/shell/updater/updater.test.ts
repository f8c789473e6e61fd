/*
 * Exercises the update service from its locked gate through check, download and install, with a
 * real HTTPS server on loopback as the feed. One factory builds the service around a temporary
 * folder, records each pushed snapshot and puts a mock in place of quitting; another starts the
 * feed and returns the configuration text that the first one needs. Signature inspection is
 * stubbed, except in the PowerShell test. The calls must come in the order check, download,
 * install, because a step is refused unless the snapshot's phase shows that the one before it
 * succeeded.
 */
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { createServer, globalAgent } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { UpdateSnapshot } from '../../../contracts/updates.ts';
import { fakePowerShell } from '../../testing/fake-powershell.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { defaultSignatureInspection, type SignatureInspection } from './signature.ts';
import { isUpdateFor } from './update-feed.ts';
import { UpdateService, type UpdateServiceOptions } from './updater.ts';

/**
 * The subject differs from the configured "Soil Lab" in case and in the order of its parts, so a
 * match shows that the cn value counts, whatever its case or position.
 */
const SIGNED: SignatureInspection = { status: 'valid', subject: 'O=Other, cn=SOIL lab, C=CN' };
const configuration = (url = 'https://feed.example') => `provider: generic\nurl: ${url}\npublisherName: [Soil Lab]`;
const signedAs = (inspection: SignatureInspection) => ({ inspectSignature: async () => inspection });
const isWindows = process.platform === 'win32';

function updateService(config: string | undefined, options: Partial<UpdateServiceOptions> = {}) {
  // Without a config no app-update.yml is asked for, and configPath then names a file that doesn't
  // exist.
  const folder = temporaryFolder(config === undefined ? {} : { 'app-update.yml': config });
  const pushed: UpdateSnapshot[] = [];
  const quit = vi.fn();
  // Only named here, not created, so its existence later tells whether a download left something
  // behind.
  const downloadFolder = join(folder, 'pending');
  const service = new UpdateService({
    isPackaged: true,
    platform: 'win32',
    currentVersion: '1.2.0',
    executablePath: 'running',
    configPath: join(folder, 'app-update.yml'),
    downloadFolder,
    emit: (snapshot) => pushed.push(snapshot),
    quit,
    ...signedAs(SIGNED),
    ...options,
  });
  return { service, pushed, quit, downloadFolder };
}

// A row holds the configuration, the options that replace the defaults, and a piece of the
// expected reason. In the row with 'CN=Other, O=Soil Lab' the right name stands in the wrong part,
// which must not open the gate.
test.each<[string | undefined, Partial<UpdateServiceOptions>, string]>([
  [configuration(), { isPackaged: false }, '开发模式不启用在线更新'],
  [configuration(), { platform: 'linux' }, '当前平台尚未配置在线更新。'],
  [undefined, {}, '此安装包未配置正式更新通道。'],
  ['provider: other', {}, '当前仅允许受控的 HTTPS 通用更新源。'],
  [configuration('http://feed.example'), {}, '更新源必须是无内嵌凭据的 HTTPS 地址。'],
  [configuration('https://user@feed.example'), {}, '更新源必须是无内嵌凭据的 HTTPS 地址。'],
  [configuration(), signedAs({ status: 'unsigned' }), '当前安装包未签名'],
  [configuration(), signedAs({ status: 'valid', subject: 'CN=Other, O=Soil Lab' }), '签名与发布通道不一致'],
  [configuration(), signedAs({ ...SIGNED, status: 'invalid' }), '当前程序代码签名无效'],
  [configuration(), { inspectSignature: () => Promise.reject(new Error('超时')) }, '无法确认当前程序的代码签名'],
])('the gate stays locked (%#): %s', async (config, options, reason) => {
  const { service } = updateService(config, options);
  const { phase, ready, message, error } = await service.inspect();
  expect([phase, ready]).toEqual(['disabled', false]);
  // A reason may arrive as the message or as the error, so both are searched.
  expect(`${message}${error}`).toContain(reason);
  // A closed gate is inspected again at each call, so check() rejects with the same message and
  // sends no request.
  await expect(service.check()).rejects.toThrow(message);
});

test('only a later release is an update', () => {
  // 1.10.0 would come before 1.2.0 if versions were compared as text. The equal, the older and the
  // beta version must all be refused.
  const offers = ['1.10.0', '2.0.0', '1.2.0', '1.1.9', '2.0.0-beta.1'];
  expect(offers.filter((version) => isUpdateFor('1.2.0', version))).toEqual(['1.10.0', '2.0.0']);
});

test.skipIf(isWindows)('the inspected path reaches PowerShell only through the environment', async () => {
  fakePowerShell(`const { QUILLFEN_SIGNATURE_TARGET: path } = process.env;
    console.log(JSON.stringify({ Status: process.argv.join().includes(path) ? 'Valid' : 'NotSigned', Subject: path }));`);
  expect(await defaultSignatureInspection("a'; b", 'win32')).toEqual({ status: 'unsigned', subject: "a'; b" });
});

describe.skipIf(isWindows || spawnSync('openssl', ['version']).error)('with a feed on loopback (needs openssl)', () => {
  // A working shell script: started, it leaves a "<its own path>.started" file as proof. The dots
  // sit behind a # and only add size, so that the download has progress to report.
  const INSTALLER = `#!/bin/sh\ntouch "$0.started"\n#${'.'.repeat(300_000)}\n`;

  // The published digest is always that of INSTALLER, so passing other bytes as served produces a
  // mismatch.
  async function startFeed({ served = INSTALLER, path = 'setup.exe', version = '1.3.0' } = {}): Promise<string> {
    const cwd = temporaryFolder();
    const request = 'req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout key -out cert -subj /CN=feed';
    // The client connects to an IP address, which the certificate must list as an alternative
    // name; the subject CN=feed wouldn't match it.
    spawnSync('openssl', [...request.split(' '), '-addext', 'subjectAltName=IP:127.0.0.1'], { cwd });
    const [key, cert] = [readFileSync(join(cwd, 'key')), readFileSync(join(cwd, 'cert'))];
    // Requests through the global agent now accept this self-signed certificate. Each new feed
    // replaces the one before it.
    globalAgent.options.ca = cert;
    const sha512 = createHash('sha512').update(INSTALLER).digest('base64');
    // JSON is also readable as YAML, so it can be served as latest.yml. The empty second note must
    // vanish from the joined release notes.
    const release = { version, path, sha512, releaseNotes: [{ version, note: '更快' }, {}] };
    const server = createServer({ key, cert }, ({ url }, response) => {
      // The installer sits behind a redirect with a relative location, so the download passes only
      // if that is followed.
      if (url === '/feed/setup.exe') response.writeHead(302, { location: '/files/1' }).end();
      else response.end(url === '/feed/latest.yml' ? JSON.stringify(release) : served);
    });
    // Port 0 lets the system pick a free port, which is known only once the server is listening.
    await once(server.listen(0, '127.0.0.1'), 'listening');
    onTestFinished(() => void server.close());
    return configuration(`https://127.0.0.1:${(server.address() as AddressInfo).port}/feed`);
  }

  test('checks, downloads and installs, each step when asked', async () => {
    const { service, pushed, quit } = updateService(await startFeed(), { now: () => 1_000 });
    await expect(service.download()).rejects.toThrow('请先检查并确认存在新版本。');
    expect(await service.check()).toMatchObject({ phase: 'update_available', releaseNotes: '1.3.0\n更快' });
    await expect(service.install()).rejects.toThrow('尚无通过安全校验的更新可安装。');

    // The check starts while the download holds the shared slot, so it sends no request of its own
    // and resolves with the download's result.
    const [downloaded, checkedMeanwhile] = await Promise.all([service.download(), service.check()]);
    expect(checkedMeanwhile).toEqual(downloaded);
    expect(downloaded.downloadedSha256).toBe(createHash('sha256').update(INSTALLER).digest('hex').toUpperCase());
    // The clock stands still, so only the first progress and the last are pushed.
    expect(pushed.filter(({ message }) => message.endsWith('%'))).toMatchObject([{}, { percent: 100 }]);

    await service.install();
    expect(quit).toHaveBeenCalledOnce();
    // The installer runs as a process of its own, so its marker file is polled for, up to 10
    // seconds.
    await vi.waitFor(() => expect(existsSync(`${downloaded.downloadedFile}.started`)).toBe(true), 10_000);
  });

  test.each([
    [{ served: 'other bytes' }, SIGNED, 'SHA-512'],
    [{ path: 'http://127.0.0.1/setup.exe' }, SIGNED, 'HTTPS'],
    [{}, { status: 'unsigned' } as const, '没有有效的代码签名'],
    [{}, { ...SIGNED, subject: 'CN=Other' }, '不是受信任的发行者'],
  ])('keeps nothing of a download that is not what it should be (%#)', async (feed, installerSignature, reason) => {
    // The gate asks about 'running' and must get a valid answer, or the download would never
    // begin; any other path is the installer's.
    const inspectSignature = async (path: string) => (path === 'running' ? SIGNED : installerSignature);
    const { service, downloadFolder } = updateService(await startFeed(feed), { inspectSignature });
    await service.check();
    // A failed download resolves with an error snapshot instead of rejecting.
    expect(await service.download()).toMatchObject({ phase: 'error', error: expect.stringContaining(reason) });
    expect(existsSync(downloadFolder)).toBe(false);
  });

  test('an installer that was changed after its download is not started', async () => {
    const { service, quit } = updateService(await startFeed());
    await service.check();
    // The file passed its checks when it was downloaded, so only another check at install time can
    // notice the added bytes.
    appendFileSync((await service.download()).downloadedFile ?? '', 'more');
    await expect(service.install()).rejects.toThrow('更新操作失败，未对当前安装进行任何修改。');
    expect(quit).not.toHaveBeenCalled();
  });

  test('an older release leaves the application up to date', async () => {
    const { service } = updateService(await startFeed({ version: '1.1.0' }));
    expect(await service.check()).toMatchObject({ phase: 'up_to_date', message: '当前已是最新版本 1.2.0。' });
  });
});
