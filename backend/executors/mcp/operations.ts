/*
 * Lets the windows see and change how outside AI programs reach this computer. The operations
 * check their input, pass the work to the server, settings, tunnel and extension modules, and
 * mostly answer with the state or address that results. Whatever reveals or changes an address or
 * a tunnel needs the right to AI instructions, while the plain state needs only a signed-in user.
 */
import { z } from 'zod';
import { MAIN_EXECUTOR } from '#shared/tasks/main-executor.ts';
import { flag } from '../../core/calls/fields.ts';
import { operation } from '../../core/operation.ts';
import { bridgeCommand, saveExtension } from './extension.ts';
import { listedTools } from './protocol.ts';
import {
  addressOf,
  forgetMcpExecutor,
  lastSeenAt,
  mcpServerState,
  startMcpServer,
  stopMcpServer,
  writeMcpDescriptor,
} from './server.ts';
import { getMcpEnabled, getMcpPort, renewToken, storeMcpEnabled, tokenOf } from './settings.ts';
import { saveMcpTunnel, startMcpTunnel, tunnelState, tunnelStatus } from './tunnels.ts';

/**
 * Only letters, digits, underscore and hyphen, 64 at most: the id becomes an argument of the
 * bridge and the name of a tunnel's folder, so it may hold no slash or dot. Left out, it means the
 * main executor.
 */
const executor = z
  .string()
  .regex(/^[\w-]{1,64}$/)
  .default(MAIN_EXECUTOR);
/** Whoever knows an address works as that executor. */
const secret = { needs: 'tasks.ai_instructions' } as const;

const stateOf = (executor: string) => {
  // The port is known only while the server runs. Otherwise the address shows the configured one,
  // and an executor without a token reports config whatever the server's own failure.
  const { port, failure } = mcpServerState();
  return {
    enabled: getMcpEnabled(),
    running: port !== undefined,
    failure: tokenOf(executor) ? failure : ('config' as const),
    addressBase: `http://127.0.0.1:${port ?? getMcpPort()}/mcp/`,
    lastSeenAt: lastSeenAt(executor),
    tunnel: tunnelStatus(executor),
  };
};

const addressAnswer = (executor: string) => ({
  address: addressOf(executor) ?? '',
  command: bridgeCommand(executor),
});

/** The connection of outside AI programs to this computer. */
export const mcpOperations = {
  'get-mcp-state': operation('computer', {
    needs: 'user',
    reads: 'mcp',
    input: { executor },
    run: ({ executor }) => stateOf(executor),
  }),
  'set-mcp-enabled': operation('computer', {
    needs: 'user',
    input: { enabled: flag },
    async run({ enabled }) {
      // Stored first, so that the choice outlasts a start that fails.
      storeMcpEnabled(enabled);
      await (enabled ? startMcpServer() : stopMcpServer());
      return stateOf(MAIN_EXECUTOR);
    },
  }),
  'get-mcp-address': operation('computer', {
    ...secret,
    reads: 'mcp',
    input: { executor },
    run: ({ executor }) => addressAnswer(executor),
  }),
  'renew-mcp-token': operation('computer', {
    ...secret,
    input: { executor },
    run({ executor }) {
      // The new token must exist before the descriptor, the tunnel and the answer, which all
      // follow from it.
      renewToken(executor);
      writeMcpDescriptor();
      // The tunnel leads to the former address.
      startMcpTunnel(executor);
      return addressAnswer(executor);
    },
  }),
  /** It opens on the person's screen. */
  'save-mcp-extension': operation('desktop', {
    ...secret,
    input: { executor },
    run: ({ executor }) => saveExtension(executor),
  }),
  'forget-mcp-executor': operation('computer', {
    ...secret,
    input: { executor },
    run: ({ executor }) => forgetMcpExecutor(executor),
  }),
  'get-mcp-tunnel': operation('computer', {
    ...secret,
    reads: 'mcp',
    input: { executor },
    run: ({ executor }) => tunnelState(executor),
  }),
  'save-mcp-tunnel': operation('computer', {
    ...secret,
    input: {
      executor,
      tunnelId: z.string().max(300).optional(),
      key: z.string().max(600).optional(),
      on: flag.optional(),
    },
    run({ executor, ...given }) {
      // Fields left out arrive as absent, so one can be changed without sending the key again.
      saveMcpTunnel(executor, given);
      return tunnelState(executor);
    },
  }),
  'list-mcp-tools': operation('computer', {
    needs: 'user',
    // Only name and description go to the window.
    run: () => listedTools.map(({ name, description }) => ({ name, description })),
  }),
};
