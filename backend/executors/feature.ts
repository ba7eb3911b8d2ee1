/*
 * Ties the executors to the application: operations, change topics, demo step, hooks, jobs, and
 * what starts and stops with the program. Hooks and the first job meet in lookSoon, so a changed
 * task, changed settings and the clock all lead to the same look for work. Refusal codes and
 * topics are merged into the core's interfaces by declaration.
 */
import { onHook } from '../core/data/hooks.ts';
import { defineFeature } from '../core/feature.ts';
import { seedDemo } from './demo.ts';
import { startExecutorCalls } from './executor-call.ts';
import { mcpOperations } from './mcp/operations.ts';
import { runWithMcpServer, startMcpServer, stopMcpServer } from './mcp/server.ts';
import { getMcpEnabled } from './mcp/settings.ts';
import { tunnels } from './mcp/tunnels.ts';
import { answerForWindows, openPatientOperations } from './open-patient.ts';
import { helperOperations } from './runner/operations.ts';
import {
  announceHelpers,
  apiExecutors,
  followMode,
  forgetHelper,
  lookSoon,
  startRunner,
  stopRunner,
  trimJournals,
} from './runner/runner.ts';

/**
 * Does nothing until start replaces it, so stop may run without a start.
 */
let stopAnswering = () => {};

export const executors = defineFeature({
  operations: { ...helperOperations, ...mcpOperations, ...openPatientOperations },
  changes: ['aiHelpers', 'mcp', 'confirm-patient'],
  demo: { step: 'executors', weight: 1, seed: seedDemo },
  hooks: [
    onHook('task-changed', () => lookSoon()),
    onHook('task-settings-changed', (_, { settings, before }) => {
      const helpers = apiExecutors(settings);
      // Without earlier settings there is nothing to compare, and a helper that was just added
      // needs neither branch: the announcement and the look below cover it.
      for (const known of before ? apiExecutors(before) : []) {
        const helper = helpers.find(({ uuid }) => uuid === known.uuid);
        if (!helper) forgetHelper(known.uuid);
        else if (helper.mode !== known.mode) followMode(helper);
      }
      announceHelpers();
      lookSoon();
    }),
  ],
  jobs: [
    { name: 'ai helpers', when: '*/30 * * * * *', run: () => lookSoon() },
    { name: 'ai journal', when: '50 */12 * * *', run: trimJournals },
  ],
  async start(context) {
    // Comes first, since asExecutor throws until it has been given runCall.
    startExecutorCalls(context);
    stopAnswering = answerForWindows();
    startRunner();
    // Handed over even when the server stays off, because set-mcp-enabled can start it later.
    runWithMcpServer(tunnels);
    if (getMcpEnabled()) await startMcpServer();
  },
  async stop() {
    stopAnswering();
    await stopMcpServer();
    await stopRunner();
  },
});

declare module '../core/events.ts' {
  interface Changes {
    /** What the practice's own executors are doing. */
    aiHelpers: undefined;
    /** How outside AI programs reach this computer. */
    mcp: undefined;
    /** A service asks its windows whom they show. */
    'confirm-patient': { id: string };
  }
}

declare module '../core/refusal.ts' {
  interface Refusals {
    executors:
      | 'ai_busy'
      | 'ai_day_full'
      | 'ai_helper_gone'
      | 'ai_helper_no_key'
      | 'ai_key_malformed'
      | 'ai_no_model'
      | 'tunnel_id_malformed'
      | 'tunnel_incomplete';
  }
}
