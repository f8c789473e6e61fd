/*
 * Looks up a surface by its id and draws it inside an error boundary. When the content throws, the
 * boundary keeps the failure's text in its state and draws a notice in its place, with a button
 * that closes the surface or, without `onClose`, reloads the window.
 */
import { WarningIcon } from '@phosphor-icons/react';
import { Component, type ReactNode, Suspense } from 'react';
import { EmptyState, failureText, TextButton } from '../kit/kit.ts';
import { type SurfaceId, surfaces } from './surfaces.ts';

interface BoundaryProps {
  children: ReactNode;
  /** A failure is forgotten when this changes. */
  subject?: string;
  /** Takes the failed surface away. */
  onClose?: () => void;
}

interface BoundaryState {
  failure?: string;
  subject?: string;
}

/** A surface that fails to load or to draw must not blank the whole window. */
export class SurfaceBoundary extends Component<BoundaryProps, BoundaryState> {
  override state: BoundaryState = {};

  static getDerivedStateFromError(error: unknown): BoundaryState {
    return { failure: failureText(error, '未知错误') };
  }

  /**
   * React runs this before each render, also the one that follows a failure. With the subject
   * unchanged it returns null and the failure stays; when the subject goes from `settings` to
   * `account`, it is stored and the failure cleared, so the children get another try.
   */
  static getDerivedStateFromProps({ subject }: BoundaryProps, state: BoundaryState): BoundaryState | null {
    return subject === state.subject ? null : { subject, failure: undefined };
  }

  override render() {
    const { children, onClose } = this.props;
    // The test is against undefined, so a failure with an empty text still counts as one. Suspense
    // has no fallback: content that is still loading leaves its place blank.
    if (this.state.failure === undefined) return <Suspense>{children}</Suspense>;
    return (
      <div className="centred surface-failure" role="alert">
        <EmptyState icon={WarningIcon} title="这部分界面无法显示" text={this.state.failure}>
          {onClose ? (
            <TextButton onClick={onClose}>关闭</TextButton>
          ) : (
            <TextButton onClick={() => window.location.reload()}>重新加载</TextButton>
          )}
        </EmptyState>
      </div>
    );
  }
}

export function Surface({ id, onClose }: { id: SurfaceId; onClose: () => void }) {
  const Content = surfaces[id];
  return (
    <SurfaceBoundary subject={id} onClose={onClose}>
      <Content />
    </SurfaceBoundary>
  );
}
