import type { CollaborationEvidenceAudit } from './collaboration.ts';
import type {
  AcademicPersonEvidence,
  ActivityKind,
  ApprovalKind,
  FileChange,
  RiskLevel,
  TaskArtifact,
} from './task.ts';
import type { JsonObject } from './values.ts';

/** One tool as it is offered to a model. `parameters` is a JSON Schema. */
export interface AgentToolDefinition {
  name: string;
  description: string;
  parameters: JsonObject;
}

export interface ToolCall {
  id: string;
  name: string;
  /** JSON text as the model wrote it. */
  arguments: string;
}

export type ArtifactDraft = Pick<TaskArtifact, 'name' | 'path' | 'type'>;
export type FileChangeDraft = Omit<
  FileChange,
  'id' | 'createdAt' | 'runId' | 'reviewedAt' | 'revertedAt' | 'conflictMessage'
>;

/** Plain data that survives JSON: the journal replays it in place of a repeated side effect. */
export interface ToolResult {
  /** What the model receives. */
  output: string;
  label: string;
  detail: string;
  kind: Exclude<ActivityKind, 'skill'>;
  /** The tool ran to its end, but its outcome is a failure. */
  failed?: boolean;
  /** Why, in the host's own words. Absent where only the output of a program or a server tells. */
  failureReason?: string;
  artifact?: ArtifactDraft;
  artifacts?: ArtifactDraft[];
  change?: FileChangeDraft;
  changes?: FileChangeDraft[];
  /** The folder under which a plan's relative artifact paths resolve. */
  artifactRoot?: string;
  academicPersonEvidence?: AcademicPersonEvidence;
  collaborationEvidenceAudit?: CollaborationEvidenceAudit;
}

export function resultArtifacts({
  artifacts = [],
  artifact,
}: Pick<ToolResult, 'artifact' | 'artifacts'>): ArtifactDraft[] {
  return artifact ? [...artifacts, artifact] : artifacts;
}

export function resultChanges({ changes = [], change }: Pick<ToolResult, 'change' | 'changes'>): FileChangeDraft[] {
  return change ? [...changes, change] : changes;
}

/** What a caller asks the user to approve; the run host derives what is missing. */
export interface ApprovalDraft {
  title: string;
  description: string;
  toolName: string;
  arguments: JsonObject;
  kind?: ApprovalKind;
  riskLevel?: RiskLevel;
  riskReasons?: string[];
  sourceLabel?: string;
}

export type ToolAccessClass = 'workspace-write' | 'approval-required' | 'internal-write' | 'read-only';

export const workspaceWriteToolNames: readonly string[] = [
  'analyze_geojson',
  'analyze_geotiff',
  'apply_workspace_patch',
  'buffer_geojson',
  'build_agricultural_suitability',
  'calculate_normalized_difference_raster',
  'calculate_nutrient_balance',
  'create_academic_poster',
  'create_academic_presentation',
  'create_data_workbook',
  'create_professional_document',
  'create_scientific_figure',
  'derive_terrain_from_dem',
  'design_randomized_block_experiment',
  'extract_agricultural_regions',
  'ocr_document',
  'overlay_geojson_polygons',
  'reproject_geojson',
  'summarize_categorical_raster',
  'summarize_points_by_polygon',
  'summarize_raster_by_polygons',
  'write_workspace_file',
];

export const approvalRequiredToolNames: readonly string[] = [
  'create_or_update_automation',
  'set_automation_status',
  'delete_automation',
  'run_statistical_analysis',
  'run_workspace_command',
];

export const internalWriteToolNames: readonly string[] = [
  'update_task_plan',
  'request_user_input',
  'delegate_parallel_tasks',
];

export function classifyBuiltInTool(toolName: string): ToolAccessClass {
  if (workspaceWriteToolNames.includes(toolName)) return 'workspace-write';
  if (approvalRequiredToolNames.includes(toolName)) return 'approval-required';
  return internalWriteToolNames.includes(toolName) ? 'internal-write' : 'read-only';
}
