/*
 * A row of buttons for sharing, the output panel, the bottom panel and the inspector. It holds no
 * open or closed state: the parent passes the flags in and changes them when a callback fires. The
 * output panel may be handed in as a node, which is then drawn beside its button inside a shared
 * anchor, and Escape within that anchor or a press outside it calls the same callback as the
 * button.
 */
import { ExportIcon, ListBulletsIcon, SquareSplitHorizontalIcon, SquareSplitVerticalIcon } from '@phosphor-icons/react';
import { type ReactNode, useRef } from 'react';
import { classNames, IconButton, isMacPlatform, Spinner, type TooltipPlacement, useOutsidePress } from '../kit/kit.ts';
import './task.css';

/** On macOS the header stands at the very top of the window. */
export const headerTooltipPlacement: TooltipPlacement = isMacPlatform ? 'down' : 'up';

export interface WorkspaceViewControlsProps {
  className?: string;
  /** Only the share and output buttons. */
  outputOnly?: boolean;
  outputPanelOpen: boolean;
  inspectorOpen: boolean;
  panelOpen: boolean;
  /** The output panel as a popover, to hang under its button. */
  outputPanel?: ReactNode;
  /**
   * While true, the share button is disabled and shows a spinner, so a second report can't be
   * started from here.
   */
  shareBusy: boolean;
  tooltipPlacement?: TooltipPlacement;
  onShare: () => void;
  onOutputPanel: () => void;
  onInspector: () => void;
  onPanel: () => void;
}

export function WorkspaceViewControls(props: WorkspaceViewControlsProps) {
  const { outputPanel, outputPanelOpen, inspectorOpen, panelOpen, shareBusy, tooltipPlacement } = props;
  // Surrounds both the button and the popover. If the button lay outside, pressing it would count
  // as an outside press and then as a click, calling onOutputPanel twice.
  const outputAnchor = useRef<HTMLDivElement>(null);
  // Active only while a popover node is passed; an output panel shown elsewhere stays open when
  // the user presses somewhere else.
  useOutsidePress(Boolean(outputPanel), [outputAnchor], props.onOutputPanel);
  // Gives the toggle buttons their look and the matching pressed state for screen readers from one
  // value, so the two can't differ.
  const toggle = (active: boolean) => ({ active, 'aria-pressed': active, tooltipPlacement });
  return (
    <div className={classNames('view-controls', props.className)}>
      <IconButton
        label={shareBusy ? '正在生成分享报告…' : '分享为单文件 HTML'}
        disabled={shareBusy}
        tooltipPlacement={tooltipPlacement}
        onClick={() => props.onShare()}
      >
        {shareBusy ? <Spinner /> : <ExportIcon />}
      </IconButton>
      <div
        ref={outputAnchor}
        className="output-anchor"
        onKeyDown={(event) => outputPanel && event.key === 'Escape' && props.onOutputPanel()}
      >
        <IconButton label="切换摘要" {...toggle(outputPanelOpen)} onClick={() => props.onOutputPanel()}>
          <ListBulletsIcon />
        </IconButton>
        {outputPanel}
      </div>
      {!props.outputOnly && (
        <>
          <IconButton
            label={panelOpen ? '关闭底部工具面板' : '打开底部工具面板'}
            {...toggle(panelOpen)}
            onClick={() => props.onPanel()}
          >
            <SquareSplitVerticalIcon weight={panelOpen ? 'fill' : 'regular'} />
          </IconButton>
          <IconButton
            label={inspectorOpen ? '关闭右侧专业栏' : '打开右侧专业栏'}
            {...toggle(inspectorOpen)}
            onClick={() => props.onInspector()}
          >
            <SquareSplitHorizontalIcon weight={inspectorOpen ? 'fill' : 'regular'} />
          </IconButton>
        </>
      )}
    </div>
  );
}
