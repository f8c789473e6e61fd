// Plugins: folders that bring skills and declare MCP servers. Nothing in them is run here.

export { PluginRegistry, type PluginRoots } from './plugins/registry.ts';
