import { planExecution } from './execution-plan.ts';
import { requestUserInput } from './question-card.ts';
import { planRetrieval } from './retrieval-plan.ts';
import { inspectTaskPlan, updateTaskPlan } from './task-plan.ts';

export const planningTools = [inspectTaskPlan, updateTaskPlan, planExecution, planRetrieval, requestUserInput];
