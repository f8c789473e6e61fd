/*
 * Gathers the three office tools and two SVG tools in one list.
 */
import { documentTool, presentationTool, workbookTool } from './office-tools.ts';
import { figureTool, posterTool } from './svg-tools.ts';

export const deliverableTools = [documentTool, workbookTool, presentationTool, figureTool, posterTool];
