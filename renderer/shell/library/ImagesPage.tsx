/*
 * Shows the images found in the library index, under a form that turns a description into a new
 * image task. The form and the gallery share no state: the form hands its text to the shell, while
 * the gallery is drawn from what useLibrary returns. Favorites are passed straight through to the
 * cards.
 */
import { ImageIcon } from '@phosphor-icons/react';
import { type FormEvent, useState } from 'react';
import { EmptyState, TextButton } from '../../kit/kit.ts';
import { useShell } from '../shell-context.ts';
import { LibraryCards } from './LibraryCards.tsx';
import { useLibrary } from './use-library.ts';

function ImageRequestForm() {
  const shell = useShell();
  const [text, setText] = useState('');
  // The trimmed text is both the test and the value sent: "  soil map " goes out as "soil map",
  // and spaces alone keep the button disabled.
  const description = text.trim();
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault();
    if (description) void shell.createImageTask(description);
  };
  return (
    <form className="image-request" onSubmit={submit}>
      <textarea
        className="input"
        aria-label="描述要创建的图像"
        placeholder="描述要创建的图像"
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <span className="hint">将图像需求交给当前任务模型与已连接的工具</span>
      <TextButton className="primary large" type="submit" aria-label="创建图像任务" disabled={!description}>
        创建任务
      </TextButton>
    </form>
  );
}

export function ImagesPage() {
  const { index, favorites, toggleFavorite } = useLibrary();
  // The heading's count and the choice between cards and empty state both rest on this filtered
  // list, not on the whole index.
  const images = index.filter(({ kind }) => kind === 'image');
  return (
    <section className="library" aria-label="图像">
      <header>
        <h1>图像</h1>
      </header>
      <ImageRequestForm />
      <h2 className="library-heading">
        我的图像 <span className="aside">{images.length} 张</span>
      </h2>
      {images.length > 0 ? (
        <LibraryCards entries={images} layout="grid" favorites={favorites} onFavorite={toggleFavorite} />
      ) : (
        <EmptyState icon={ImageIcon} title="还没有图像" text="任务中收到或生成的图像会汇总在这里。" />
      )}
    </section>
  );
}
