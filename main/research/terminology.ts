export { TerminologyEngine, type TerminologyEngineOptions } from './terminology/terminology-engine.ts';
