/*
 * Offers the tablet's newest document and its download as operations of the desktop, both under
 * one permission.
 */
import { file } from '../../core/calls/bytes.ts';
import { shortText } from '../../core/calls/fields.ts';
import { operation } from '../../core/operation.ts';
import { downloadDocument, findNewestDocument } from './tablet.ts';

const needs = 'patients.profile';

/** The tablet hangs at the computer on whose screen the button is. */
export const tabletOperations = {
  'find-newest-tablet-document': operation('desktop', { needs, run: findNewestDocument }),

  'read-tablet-document': operation('desktop', {
    needs,
    input: { id: shortText.min(1), title: shortText },
    // The title may be empty, but not the id: the id picks the document, while the title only
    // serves the messages of a failed download.
    run: async (document) => file(await downloadDocument(document), { type: 'application/pdf' }),
  }),
};
