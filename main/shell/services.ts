/*
 * Constructs the long-lived services in one synchronous step and then brings them up one after
 * another in a second, asynchronous step. Both steps work on the same object, whose inferred type
 * is what the shell extends. The second step must finish before the services are used, and its
 * order matters: storage and journal come up first, and what an earlier process left behind is
 * reconciled after that.
 */
import { join } from 'node:path';
import type { TerminalEvent } from '../../contracts/terminal.ts';
import { RUN_JOURNAL_FILE, RunJournal } from '../agent/run-journal.ts';
import type { SecretStore } from '../base/secret-store.ts';
import { LocalVault } from '../store/local-vault.ts';
import { VeskStore } from '../store/store.ts';
import { ChangeControl } from '../workspace/change-control.ts';
import { DocumentOcr } from '../workspace/ocr.ts';
import { buildEnvironmentServices, settleWorktrees } from './environments/environment-services.ts';
import { buildExtensionServices, initializeExtension } from './extensions/extension-services.ts';
import { settleAbandonedAutomationRuns } from './automations/automation-outcomes.ts';
import { AUTOMATIONS_FILE, AutomationRegistry } from './automations/automation-registry.ts';
import { reconcileJournal } from './run-host/crashed-runs.ts';
import { WindowsDictation } from './dictation.ts';
import { buildWebServices } from './browser/web-services.ts';
import { buildResearchServices } from './research/research-services.ts';
import type { ApplicationOptions } from './shell.ts';

/**
 * Inferred from the returned object, so a service added there appears in `Shell` without another
 * declaration.
 */
export type Services = ReturnType<typeof buildServices>;

/** Builds every service once. Nothing is read yet. */
export function buildServices(
  options: ApplicationOptions,
  secrets: SecretStore,
  emitTerminalEvent: (event: TerminalEvent) => void,
) {
  const { automationClock, folders } = options;
  const { userData } = folders;
  // Built ahead of the rest because the research services take it as an argument.
  const web = buildWebServices(options);
  return {
    ...web,
    ...buildResearchServices(userData, web),
    secrets,
    ...buildExtensionServices(folders, secrets),
    store: new VeskStore({ userDataPath: userData, documentsPath: folders.documents, secrets }),
    runJournal: new RunJournal(join(userData, RUN_JOURNAL_FILE)),
    changeControl: new ChangeControl(userData),
    documentOcr: new DocumentOcr(userData),
    ...buildEnvironmentServices(userData, emitTerminalEvent),
    localVault: new LocalVault({ userDataPath: userData, secrets }),
    automationRegistry: new AutomationRegistry(join(userData, AUTOMATIONS_FILE), automationClock?.now),
    dictation: new WindowsDictation(),
  };
}

/**
 * Strictly sequential: each step may rely on those above it, and the first rejection leaves the
 * remaining steps undone and fails the start.
 */
export async function initializeServices(services: Services): Promise<void> {
  await initializeExtension(services.skillRegistry);
  await initializeExtension(services.pluginRegistry);
  await services.researchLibrary.initialize();
  await services.changeControl.initialize();
  await services.documentOcr.initialize();
  await services.runJournal.initialize();
  await services.localVault.initialize();
  // The callback reaches into `localVault`, which is why the vault is initialized on the line
  // before.
  await services.store.initialize(() => services.localVault.noteFreshStore());
  // Compares two sources, so both the store and the journal must have been initialized by now.
  await reconcileJournal(services.store, services.runJournal);
  await services.automationRegistry.initialize();
  await services.terminalManager.initialize();
  await services.gitWorktrees.initialize();
  await initializeExtension(services.mcpRegistry);
  // Needs the store and `gitWorktrees`, both brought up above.
  await settleWorktrees(services.store, services);
  await settleAbandonedAutomationRuns(services);
}
