// Not `lazy`: a suspended boundary is revealed no sooner than 300 ms later, which the first answer would have to wait.

import { type ComponentType, memo, useSyncExternalStore } from 'react';
import type { AssistantMarkdownProps } from '../task/markdown/AssistantMarkdown.tsx';

/** An answer stays readable when the Markdown unit cannot be loaded. */
function PlainText({ content }: AssistantMarkdownProps) {
  return <p className="prose plain-text">{content}</p>;
}

let unit: { View: ComponentType<AssistantMarkdownProps> } | undefined;
let loading: Promise<void> | undefined;

async function loadUnit(): Promise<void> {
  try {
    unit = { View: (await import('../task/markdown/AssistantMarkdown.tsx')).AssistantMarkdown };
  } catch (error) {
    console.error('Failed to load the Markdown view', error);
    unit = { View: PlainText };
  }
}

function onLoaded(listener: () => void): () => void {
  let isWanted = !unit;
  void (loading ??= loadUnit()).then(() => isWanted && listener());
  return () => {
    isWanted = false;
  };
}

/** Loads the Markdown unit, once for the page's life; nothing until it has arrived. */
export function useMarkdownUnit() {
  return useSyncExternalStore(onLoaded, () => unit);
}

export const LazyAssistantMarkdown = memo((props: AssistantMarkdownProps) => {
  const loaded = useMarkdownUnit();
  return loaded && <loaded.View {...props} />;
});
