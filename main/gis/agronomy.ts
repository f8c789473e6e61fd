export { designRandomizedBlockExperiment } from './agronomy/block-design.ts';
export { calculateNutrientBalance } from './agronomy/nutrient-balance.ts';
