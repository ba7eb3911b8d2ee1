/*
 * Joins the operation maps of this folder into one feature and gives it closePageSitesOf as its
 * windowClosed handler. The maps are spread in turn, so if two used the same operation name, the
 * later one would silently win.
 */
import { closePageSitesOf } from '../core/calls/page-sites.ts';
import { defineFeature } from '../core/feature.ts';
import { backgroundWorkOperations } from './background-work.ts';
import { dutyOperations } from './duty.ts';
import { interfaceSettingsOperations } from './interface-settings.ts';
import { workstationOperations } from './operations.ts';
import { pageSiteOperations } from './page-sites.ts';
import { serverConnectionOperations } from './server-connection.ts';

export const workstation = defineFeature({
  operations: {
    ...workstationOperations,
    ...backgroundWorkOperations,
    ...dutyOperations,
    ...interfaceSettingsOperations,
    ...serverConnectionOperations,
    ...pageSiteOperations,
  },
  windowClosed: closePageSitesOf,
});

/**
 * Declaration merging adds these codes to the shared Refusals interface; it concerns types only
 * and does nothing at run time.
 */
declare module '../core/refusal.ts' {
  interface Refusals {
    workstation:
      | 'disk_unreachable'
      | 'duty_drive_missing'
      | 'no_window'
      | 'runs_as_service'
      | 'open_at_login_refused'
      | 'server_not_found';
  }
}
