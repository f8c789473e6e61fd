/*
 * Manages the user's own background picture: it turns the data URL from the desktop bridge into an
 * object URL and keeps that in step with the record in the preferences. Imports, loads and
 * removals all pass through `showPicture`, which owns the current address and revokes the old one.
 * `generation` and `shownId` live in the closure, so they are shared by the operations of one
 * `appearanceOperations` call.
 */
import type { DesktopBridge } from '../../../contracts/bridge.ts';
import { failureText } from '../../kit/kit.ts';
import type { ShellStore } from '../state/shell-store.ts';
import type { AppearancePreferences, CustomTheme } from './preferences.ts';

const PICTURE_ADDRESS_HEAD = /^data:(image\/(?:png|jpeg|gif|webp|bmp|avif));base64,/;

/** A picture of many megabytes reaches the style sheet as a short address. */
export function customThemeObjectUrl(dataUrl: string): string {
  // For `data:image/png;base64,AAAA` the head is the 22 characters up to the comma, the type is
  // `image/png` and the rest is `AAAA`, three bytes. Without a match the head is undefined and the
  // check below throws.
  const [head, type] = PICTURE_ADDRESS_HEAD.exec(dataUrl) ?? [];
  const base64 = dataUrl.slice(head?.length);
  if (!head || /[^A-Za-z0-9+/=]/.test(base64)) throw new Error('无法读取自定义画面。');
  const text = atob(base64);
  const bytes = new Uint8Array(text.length);
  // `atob` gives one character per byte, with codes from 0 to 255, so each code fits its array
  // element.
  for (let index = 0; index < text.length; index++) bytes[index] = text.charCodeAt(index);
  return URL.createObjectURL(new Blob([bytes], { type }));
}

/**
 * Decoding first means that a broken picture never reaches the state. The caller owns the returned
 * address and must revoke it; on failure it is revoked here.
 */
async function decodedObjectUrl(dataUrl: string): Promise<string> {
  const image = new Image();
  image.src = customThemeObjectUrl(dataUrl);
  try {
    await image.decode();
    return image.src;
  } catch {
    URL.revokeObjectURL(image.src);
    throw new Error('这张图片无法显示，请选择其他图片或动图。');
  }
}

/**
 * The scene `custom` is valid only with a record, so both go together.
 */
function withoutCustomTheme({ customTheme: _dropped, ...appearance }: AppearancePreferences): AppearancePreferences {
  return appearance.scene === 'custom' ? { ...appearance, scene: 'none' } : appearance;
}

function deleteQuietly(bridge: DesktopBridge, { id, format }: CustomTheme): void {
  bridge.removeCustomTheme(id, format).catch(() => {
    // A picture that nothing names any more only takes room.
  });
}

export function appearanceOperations({ get, set }: ShellStore) {
  let generation = 0;
  let shownId: string | undefined;

  /** When decodes overlap, the picture asked for last wins. */
  async function showPicture(picture?: { id: string; dataUrl: string }): Promise<void> {
    const own = ++generation;
    const address = picture ? await decodedObjectUrl(picture.dataUrl) : '';
    const isCurrent = own === generation;
    // If A is asked for and then B, A holds number 1 while `generation` is 2. When A's decode
    // ends, its own new address is released and the state is left alone; when B's ends, the
    // address shown before is released.
    const released = isCurrent ? get().customThemeUrl : address;
    if (released) URL.revokeObjectURL(released);
    if (!isCurrent) return;
    shownId = picture?.id;
    set({ customThemeUrl: address });
  }

  async function dropPicture(): Promise<void> {
    set(({ appearance }) => ({ appearance: withoutCustomTheme(appearance) }));
    await showPicture();
  }

  // Errors from the work end here as text in the state, so the last line runs after a failure too.
  async function whileBusy(fallback: string, work: () => Promise<void>): Promise<void> {
    set({ customThemeBusy: true, customThemeError: '' });
    try {
      await work();
    } catch (error) {
      set({ customThemeError: failureText(error, fallback) });
    }
    set({ customThemeBusy: false });
  }

  async function importPicture(bridge: DesktopBridge): Promise<void> {
    const picture = await bridge.chooseCustomTheme();
    if (!picture) return;
    const { id, name, format } = picture;
    try {
      await showPicture(picture);
    } catch (error) {
      deleteQuietly(bridge, picture);
      throw error;
    }
    const previous = get().appearance.customTheme;
    // The record is written after the picture is shown. By then `shownId` already equals the new
    // id, so the `loadCustomTheme` that follows the record's change returns at once. The previous
    // file is deleted last, so a failed import leaves it usable.
    set(({ appearance }) => ({ appearance: { ...appearance, scene: 'custom', customTheme: { id, name, format } } }));
    if (previous) deleteQuietly(bridge, previous);
  }

  return {
    setAppearance: (appearance: AppearancePreferences) => set({ appearance }),
    /** Shows the picture that the record names, or forgets it when it is gone. */
    loadCustomTheme: async (): Promise<void> => {
      const theme = get().appearance.customTheme;
      if (!window.quillfen || theme?.id === shownId) return;
      if (!theme) return showPicture();
      // The record can change while the bridge is reading, and a late answer must not replace or
      // drop the newer picture.
      const isStillNamed = () => get().appearance.customTheme?.id === theme.id;
      try {
        const picture = await window.quillfen.loadCustomTheme(theme.id, theme.format);
        if (isStillNamed()) await (picture ? showPicture(picture) : dropPicture());
      } catch {
        if (!isStillNamed()) return;
        set({ customThemeError: '无法读取自定义画面，请重新选择图片。' });
        await dropPicture();
      }
    },
    chooseCustomTheme: async (): Promise<void> => {
      const bridge = window.quillfen;
      if (bridge) await whileBusy('导入主题画面失败。', () => importPicture(bridge));
      else set({ customThemeError: '请在 Quillfen 桌面版中选择图片。' });
    },
    removeCustomTheme: async (): Promise<void> => {
      const theme = get().appearance.customTheme;
      if (!theme) return;
      await whileBusy('删除自定义画面失败。', async () => {
        // Awaited before the record is dropped: if the deletion fails, the picture stays in use
        // and the error is shown.
        await window.quillfen?.removeCustomTheme(theme.id, theme.format);
        await dropPicture();
      });
    },
  };
}
