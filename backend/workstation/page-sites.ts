/*
 * Lets a page show, minimise, zoom, close and ask about a website that belongs to its own window.
 * Each operation passes on the calling window together with the name, so the same name in another
 * window means another site.
 */
import { z } from 'zod';
import { filled } from '../core/calls/fields.ts';
import { closePageSite, pageSite, pageSiteState } from '../core/calls/page-sites.ts';
import { operation } from '../core/operation.ts';

const input = { name: filled };

/** The websites that belong to pages of the calling window; the features that own them open them. */
export const pageSiteOperations = {
  'get-page-site': operation('desktop', {
    needs: 'nothing',
    reads: 'page-sites',
    input,
    run: ({ name }, { window }) => pageSiteState(window, name),
  }),
  'show-page-site': operation('desktop', {
    needs: 'nothing',
    input,
    // If the window has no site of that name, the call ends quietly without a refusal.
    run: async ({ name }, { window }) => (await pageSite(window, name))?.show(),
  }),
  'minimise-page-site': operation('desktop', {
    needs: 'nothing',
    input,
    run: async ({ name }, { window }) => (await pageSite(window, name))?.setState('minimized'),
  }),
  'zoom-page-site': operation('desktop', {
    needs: 'nothing',
    input: { ...input, percent: z.number().int().min(50).max(150) },
    run: async ({ name, percent }, { window }) => (await pageSite(window, name))?.zoom(percent),
  }),
  'close-page-site': operation('desktop', {
    needs: 'nothing',
    input,
    run: ({ name }, { window }) => closePageSite(window, name),
  }),
};
