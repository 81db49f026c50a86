/** How hard a model can be asked to think, from least to most. No model knows them all. */
export const everyEffort = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max', 'ultra']
