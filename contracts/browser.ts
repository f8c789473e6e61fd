/** One step of a task's controlled browser. An empty task id is meant for whatever task the window shows. */
export interface ControlledBrowserState {
  taskId: string;
  url: string;
  title: string;
  action: 'open' | 'inspect' | 'click' | 'type' | 'close';
  phase?: 'opening' | 'reading' | 'moving' | 'pressing' | 'typing' | 'complete' | 'closed';
  cursor?: { x: number; y: number };
  targetLabel?: string;
  detail?: string;
}
