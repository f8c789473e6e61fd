/*
 * Joins the three family lists into one table, vector tools first, agronomy tools last.
 */
import { agronomyTools } from './agronomy-tools.ts';
import { rasterTools } from './raster-tools.ts';
import type { GisTool } from './tool-record.ts';
import { vectorTools } from './vector-tools.ts';

export const GIS_TOOL_TABLE: GisTool[] = [...vectorTools, ...rasterTools, ...agronomyTools];
