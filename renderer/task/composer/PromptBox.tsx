/*
 * Renders the prompt's text area together with a handle that changes its height by pointer or
 * keyboard. Two heights are kept apart: the one the user set, which is stored and may be absent,
 * and the one measured on screen, which also covers growth with the text. Resizing starts from
 * these, is clamped, and is saved only when a drag ends or a key is pressed.
 */
import { type ComponentProps, type KeyboardEvent, type PointerEvent, type RefObject, useEffect, useState } from 'react';
import {
  clampComposerHeight,
  composerMaxHeight,
  composerMinHeight,
  loadStored,
  onWindowResize,
  saveStored,
  startPointerDrag,
  type StoredValue,
} from '../../kit/kit.ts';

const KEY_STEP_PX = 28;

/** Without a stored height the box grows with its text. */
const storedHeight: StoredValue<number | undefined> = {
  key: 'quillfen.composer.height',
  // No stored entry means automatic height. Text that is not a finite number, such as "abc",
  // counts as 0 and goes through the clamp.
  parse: (text) => (text === null ? undefined : clampComposerHeight(Number.isFinite(Number(text)) ? Number(text) : 0)),
  format: String,
};

type PromptBoxProps = Omit<ComponentProps<'textarea'>, 'ref'> & { boxRef: RefObject<HTMLTextAreaElement | null> };

/** The text box with the handle that sets its height. */
export function PromptBox({ boxRef, ...textarea }: PromptBoxProps) {
  const [manualHeight, setManualHeight] = useState(() => loadStored(storedHeight));
  const [maxHeight, setMaxHeight] = useState(composerMaxHeight);
  const [height, setHeight] = useState(composerMinHeight);

  useEffect(() => onWindowResize(() => setMaxHeight(composerMaxHeight())), []);
  useEffect(() => {
    const box = boxRef.current;
    if (!box) return;
    // Reads the height really drawn, so a drag can start from an automatically grown box.
    const observer = new ResizeObserver(() => setHeight(box.offsetHeight));
    observer.observe(box);
    return () => observer.disconnect();
  }, [boxRef]);

  const keepHeight = (wanted: number) => {
    setManualHeight(clampComposerHeight(wanted));
    saveStored(storedHeight, clampComposerHeight(wanted));
  };
  const growWithText = () => {
    setManualHeight(undefined);
    localStorage.removeItem(storedHeight.key);
  };
  const startComposerResize = (press: PointerEvent) =>
    startPointerDrag(press, {
      bodyClass: 'resizing-composer',
      // The height is the one captured at the press, so offsets do not add up from frame to frame.
      // Dragging up is negative: 120 px with a top of -30 gives 150.
      onFrame: ({ top }) => setManualHeight(clampComposerHeight(height - top)),
      // A press without vertical movement restores the earlier setting, so a plain click does not
      // turn automatic height into a fixed one.
      onEnd: ({ top }) => (top === 0 ? setManualHeight(manualHeight) : keepHeight(height - top)),
    });
  const handleKey = (event: KeyboardEvent) => {
    const actions: Record<string, () => void> = {
      ArrowUp: () => keepHeight((manualHeight ?? height) + KEY_STEP_PX),
      ArrowDown: () => keepHeight((manualHeight ?? height) - KEY_STEP_PX),
      Home: growWithText,
    };
    const action = actions[event.key];
    if (!action) return;
    event.preventDefault();
    action();
  };

  return (
    <>
      <div
        className="composer-resize"
        role="separator"
        aria-orientation="horizontal"
        aria-label="调整输入框高度"
        aria-valuemin={composerMinHeight}
        aria-valuemax={maxHeight}
        aria-valuenow={height}
        title="向上拖动放大输入框；双击恢复自动高度"
        tabIndex={0}
        onPointerDown={startComposerResize}
        onDoubleClick={growWithText}
        onKeyDown={handleKey}
      />
      <textarea
        ref={boxRef}
        style={{ height: manualHeight ?? 'auto', minHeight: composerMinHeight, maxHeight }}
        {...textarea}
      />
    </>
  );
}
