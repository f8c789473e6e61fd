/*
 * Provides the state the shell starts from, before any records have arrived. The literal defaults
 * are laid down first and the stored values spread over them. The vault state and the empty
 * settings are built once on loading, so repeated calls share these objects.
 */
import type { PublicSettings } from '../../../contracts/settings.ts';
import { unconfiguredVaultState } from '../../../contracts/vault.ts';
import { platformName, professionalProfiles } from '../../kit/kit.ts';
import type { ShellState } from './shell-state.ts';
import { loadStoredState } from './stored-state.ts';

export const defaultVaultState = unconfiguredVaultState(platformName);

export const emptySettings: PublicSettings = {
  activeProviderId: '',
  workspacePath: '',
  recentWorkspaces: [],
  professionalProfile: professionalProfiles[0],
  providers: [],
  demoMode: true,
  autoFailover: false,
  localVision: {
    mode: 'auto',
    quality: 'balanced',
    enableOcr: true,
    enableDocumentParsing: true,
    enableGisMetadata: true,
  },
  windowCloseBehavior: 'minimize',
  shortcutOverrides: {},
};

/**
 * The history index of -1 goes with the empty list: the first recorded selection slices off
 * nothing, and becomes entry 0.
 */
export function initialState(): ShellState {
  // The stored state comes last so that it wins over the defaults. It also has to supply the
  // required fields not listed here, such as `sidebarOpen`, `sidebarWidth` and `appearance`.
  return {
    booted: false,
    bootstrapError: '',
    settings: emptySettings,
    tasks: [],
    listedTasks: [],
    vault: defaultVaultState,
    automations: [],

    nextTurnAttachments: {},
    initialPrompts: {},
    creatingTaskIds: [],
    promptDraft: '',
    sharingTaskId: '',
    deleting: false,
    closedApprovalIds: [],

    selectedId: '',
    history: { ids: [], index: -1 },
    customizeTab: 'plugins',
    researchSeed: '',
    accountOpen: false,
    findRequests: 0,
    activityOpen: false,

    sidebarPeek: false,
    sideChatOpen: false,
    homeOpen: false,
    rightWorkspaceExpanded: false,
    workspaceTabs: {},
    outputPanelOpen: false,
    maximized: false,
    projectExpansion: {},
    quickChats: {},

    systemPrefersDark: false,
    customThemeUrl: '',
    customThemeBusy: false,
    customThemeError: '',
    ...loadStoredState(),
  };
}
