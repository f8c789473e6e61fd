export interface PlatformWords {
  name: string;
  secureStorage: string;
  fileManager: string;
}

const MACOS: PlatformWords = { name: 'macOS', secureStorage: 'macOS 钥匙串', fileManager: '访达' };
const WINDOWS: PlatformWords = { name: 'Windows', secureStorage: 'Windows 安全存储', fileManager: '资源管理器' };
const LINUX: PlatformWords = { name: 'Linux', secureStorage: '系统安全存储', fileManager: '文件管理器' };

/** What the user calls the parts of their system. `platform` is Node's identifier; any unknown one counts as Linux. */
export function platformWords(platform: string): PlatformWords {
  return platform === 'darwin' ? MACOS : platform === 'win32' ? WINDOWS : LINUX;
}
