/*
 * Registers the feature's pages, here just the work-leave favourites settings page.
 */
import { defineFeature } from '../shell/feature.ts';
import { workLeaveSettingsPage } from './work-leave/settings-page.ts';

export const forms = defineFeature({ pages: [workLeaveSettingsPage] });
