/*
 * Opens the eHealth websites in windows of their own and says who the patient is. Both opening
 * operations pass `openSignInWindow` a function that prepares the window, including the `onPage`
 * handler that steers it. For a portal, `guide` does the steering; the eConnector's sign-in has
 * its handler here. If a code mailbox can't be read, the page learns of it through
 * `get-code-mailbox-issue`.
 */
import { fullName } from '#shared/documents/people.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import { birthDateFromMatricule } from '#shared/patients/matricule.ts';
import { filled, oneOf, rowId, whole } from '../core/calls/fields.ts';
import { operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { serviceAddress } from '../network/services.ts';
import { readCard } from '../patients/patients.ts';
import { esanteAddress, isEsante, serviceOf } from './addresses.ts';
import { credentialsOperation, forCode } from './credentials.ts';
import { guide, type PortalName, portals } from './portals.ts';
import { signInClassically } from './sign-in-page.ts';
import { issueOf, openSignInWindow } from './sign-in-window.ts';

const getPerson = operation('GET esante/person', {
  needs: 'patients.profile',
  input: { patientId: rowId },
  run({ patientId }, { db }) {
    const card = readCard(db, patientId) ?? refuse('not_found');
    // A card marked `no_matricule` counts as having no number. Otherwise only the digits stay:
    // "1985 0714 12345" becomes "1985071412345".
    const digits = card.no_matricule ? '' : String(card.matricule ?? '').replace(/\D/g, '');
    // A newborn often stands under his mother's number, which would open her record.
    const isOwn = digits.length === 13 && shownIdentity(card).birth_date === birthDateFromMatricule(digits);
    // With null, `guide` skips the search, so the portal opens without looking for a patient.
    return { name: fullName(card).trim(), matricule: isOwn ? digits : null };
  },
});

export const portalOperations = {
  'get-esante-sign-in': credentialsOperation,
  'get-esante-person': getPerson,
  'open-esante-portal': operation('desktop', {
    needs: 'patients.profile',
    input: {
      name: filled,
      portal: oneOf(...(Object.keys(portals) as [PortalName, ...PortalName[]])),
      patientId: rowId,
      /** In per cent. */
      zoom: whole.default(100),
    },
    async run({ name, portal, patientId, zoom }, call) {
      await openSignInWindow(call, name, async () => {
        const { name: title, matricule } = await call.ask(getPerson, { patientId });
        return {
          title,
          log: portal,
          use: 'portal',
          width: 1000,
          height: 760,
          // One for all portals, so that a sign-in in one serves the others.
          storage: `esante-portal-${call.doctor}`,
          address: esanteAddress(portals[portal].start),
          allowsPopups: true,
          zoom,
          // `guide` keeps in its closure what one window has already done, such as the finished
          // search, so two windows must not share a handler.
          onPage: (signIn) => guide(portals[portal], matricule, signIn),
        };
      });
    },
  }),
  /** The sign-in that the deployed eConnector asks for. `address` is what it answered when the sign-in began. */
  'open-econnector-sign-in': operation('desktop', {
    needs: 'user',
    input: { name: filled, address: filled },
    async run({ name, address }, call) {
      const asked = URL.parse(address);
      // Only the origin has to match; path and query are free. An unreadable address gives
      // undefined here and is refused too, before a window opens.
      if (asked?.origin !== new URL(serviceAddress('econnectorSignIn')).origin)
        return refuse('econnector_sign_in_failed');
      const end = asked.searchParams.get('redirect_uri');
      await openSignInWindow(call, name, () => ({
        log: 'econnector-saas',
        use: 'services',
        width: 1000,
        height: 760,
        storage: `econnector-${call.doctor}`,
        address,
        allowsPopups: true,
        onPage: (signIn, credentials) => async (site, page) => {
          // Stands before the returns, so that pages of other websites are reported as well.
          const generation = signIn.pageReady();
          // Must come before the `isEsante` check: the return address may have another origin, and
          // the sign-in would then end unreported.
          if (end && page.startsWith(end)) return signIn.signedIn();
          if (!isEsante(page)) return;
          const isSignInPage = serviceOf(page) !== null;
          if (isSignInPage) signIn.loginPageCommitted();
          // `forCode` gives null for a name like "dr.test", which therefore signs in classically.
          // "1985 0714 12345" passes as 13 digits and is left to `drive`, which has credentials
          // only in that case.
          if (isSignInPage && credentials && !forCode(credentials))
            await site.run(signInClassically(credentials.username, credentials.password));
          await signIn.drive(site, generation);
        },
      }));
    },
  }),
  'get-code-mailbox-issue': operation('desktop', {
    needs: 'nothing',
    reads: 'portals',
    input: { name: filled },
    // Kept by window and name, so the same website in another window has its own issue.
    run: ({ name }, { window }) => issueOf(window, name),
  }),
};
