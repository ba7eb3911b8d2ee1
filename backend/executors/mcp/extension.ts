/*
 * Gives an AI program two ways to start the bridge: a plain command, or a bundle that carries
 * copies of the bridge and its protocol file. Both take their arguments from bridgeArguments, so
 * they name the same data folder and executor. saveExtension writes what buildExtension returns
 * and then hands the file to the desktop.
 */
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { MAIN_EXECUTOR } from '#shared/tasks/main-executor.ts';
import { userDataFile } from '../../core/data/installation.ts';
import { writeFileAtomic } from '../../core/files/files.ts';
import { resourcesFolder } from '../../core/files/resources.ts';
import { desktop } from '../../core/processes/desktop.ts';
import { serverFolder } from '../../core/processes/service-mode.ts';
import { version } from '../../core/processes/version.ts';
import { isServiceSetUp, serviceAddress } from '../../network/services.ts';

const BRIDGE = 'mcpBridge.cjs';
const PROTOCOL = 'utils/mcpProtocol.cjs';

/** How an AI program starts the bridge for an executor. */
export interface McpBridgeCommand {
  command: string;
  args: string[];
  env: Record<string, string>;
}

/**
 * The main executor is left unnamed; another one adds two arguments, as in --executor followed by
 * its id.
 */
const bridgeArguments = (executor: string): string[] => [
  '--user-data',
  serverFolder(),
  ...(executor === MAIN_EXECUTOR ? [] : ['--executor', executor]),
];

export const bridgeCommand = (executor: string): McpBridgeCommand => ({
  command: process.execPath,
  args: [join(resourcesFolder, 'mcp', BRIDGE), ...bridgeArguments(executor)],
  env: {},
});

/** Writes the bundle that a desktop AI program installs, and opens it. */
export async function saveExtension(executor: string): Promise<{ path: string; opened: boolean }> {
  const isMain = executor === MAIN_EXECUTOR;
  // Another executor's file carries the first eight characters of its id, so that it does not
  // replace the main one's.
  const name = isMain ? 'Vendaliss' : `Vendaliss-${executor.slice(0, 8)}`;
  const path = userDataFile('claude-extension', `${name}.mcpb`);
  mkdirSync(userDataFile('claude-extension'), { recursive: true });
  writeFileAtomic(path, await buildExtension(executor));
  // The file is already written here. If opening fails, its folder is shown and opened is false;
  // if that fails too, the whole call rejects.
  try {
    await desktop().shell.openPath(path);
    return { path, opened: true };
  } catch {
    await desktop().shell.showInFolder(path);
    return { path, opened: false };
  }
}

export async function buildExtension(executor: string): Promise<Uint8Array> {
  // Loaded on the first call, so that a start without a bundle does not pay for it.
  const { strToU8, zipSync } = await import('fflate');
  const isMain = executor === MAIN_EXECUTOR;
  const entry = `server/${BRIDGE}`;
  const manifest = {
    manifest_version: '0.3',
    name: isMain ? 'vendaliss' : `vendaliss-${executor.slice(0, 8).toLowerCase()}`,
    display_name: 'Vuzo',
    version,
    description: 'The task board and patient records of Vuzo on this computer, through its MCP.',
    author: { name: 'Vendaliss', ...(isServiceSetUp('makerSite') && { url: serviceAddress('makerSite') }) },
    server: {
      type: 'node',
      entry_point: entry,
      // The AI program fills in its own folder.
      mcp_config: { command: 'node', args: [`\${__dirname}/${entry}`, ...bridgeArguments(executor)] },
    },
    compatibility: { platforms: ['darwin', 'win32'], runtimes: { node: '>=16.0.0' } },
  };
  const program = (file: string) => new Uint8Array(readFileSync(join(resourcesFolder, 'mcp', file)));
  // The paths keep the layout of the mcp resources folder, with the protocol file in utils beside
  // the bridge.
  return zipSync({
    'manifest.json': strToU8(`${JSON.stringify(manifest, null, 2)}\n`),
    [entry]: program(BRIDGE),
    [`server/${PROTOCOL}`]: program(PROTOCOL),
  });
}
