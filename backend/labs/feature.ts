/*
 * Registers the lab inbox, the collector and the type rules with the application as one feature.
 * The operations of the three are merged into one object, so a name used twice would silently
 * replace the earlier entry. The collector is opened at the start, run by a job every minute and
 * closed at the stop.
 */
import { onHook } from '../core/data/hooks.ts';
import { defineFeature } from '../core/feature.ts';
import { leaveOut } from '../db/exchange-tables.ts';
import { closeCollector, openCollector, startRegiboxCollector } from './collector/collector.ts';
import { collectorOperations } from './collector/collector-operations.ts';
import { launchRegiboxProgram } from './collector/launch.ts';
import { inboxOperations } from './inbox/inbox-operations.ts';
import { completeOlderRequest } from './inbox/older-rows.ts';
import { rememberRegiboxGoneNames } from './inbox/receipts.ts';
import { typeRuleOperations } from './type-rules.ts';

export const labs = defineFeature({
  operations: { ...inboxOperations, ...collectorOperations, ...typeRuleOperations },
  changes: ['lab-collector'],
  hooks: [onHook('files-removing', (db, { files, reason }) => rememberRegiboxGoneNames(db, files, reason))],
  outbox: [completeOlderRequest],
  jobs: [{ name: 'regibox_client', when: '* * * * *', run: startRegiboxCollector }],
  demo: {
    step: 'labs',
    weight: 1,
    // The demo module is imported only when the seeding runs, so a normal start doesn't load it.
    async *seed(practice) {
      yield* (await import('./demo/demo.ts')).seedDemo(practice);
    },
  },
  // The launch isn't awaited, so the start doesn't wait for the other program.
  start(context) {
    openCollector(context);
    void launchRegiboxProgram();
  },
  stop: closeCollector,
  extensions: [...leaveOut('practice', 'regibox', 'regibox_gone_names', 'regibox_receipts')],
});

declare module '../core/events.ts' {
  interface Changes {
    /** A round of this computer's collector has ended. */
    'lab-collector': undefined;
  }
}

declare module '../core/refusal.ts' {
  interface Refusals {
    labs: 'no_delivery' | 'type_rule_invalid';
  }
}
