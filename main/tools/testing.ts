import type { ToolResult } from '../../contracts/tools.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { ChangeControl } from '../workspace/change-control.ts';
import { executeAgentTool } from './dispatcher.ts';
import { KnownVersions } from './known-versions.ts';
import type { AgentToolServices, ChangeSetServices } from './services.ts';

/** For tests: a real workspace with real change control, and `run`, which calls a tool in it as the engine does. */
export function toolWorkspace(files: Record<string, string | Uint8Array> = {}) {
  const root = temporaryFolder(files);
  const changeControl = new ChangeControl(temporaryFolder());
  const services: ChangeSetServices & Pick<AgentToolServices, 'knownVersions'> = {
    knownVersions: new KnownVersions(),
    beginChangeSet: async (paths) => {
      await changeControl.initialize();
      return changeControl.begin(root, paths);
    },
    finalizeChangeSet: (capture) => changeControl.finalize(capture),
    rollbackChangeSet: (capture) => changeControl.rollback(capture),
    abortChangeSet: (capture) => changeControl.abort(capture),
  };

  function run(
    name: string,
    args: object = {},
    more: AgentToolServices = {},
    signal?: AbortSignal,
  ): Promise<ToolResult> {
    const call = { id: 'call_0', name, arguments: JSON.stringify(args) };
    return executeAgentTool(root, call, { ...services, ...more }, signal);
  }

  return { root, services, changeControl, run };
}
