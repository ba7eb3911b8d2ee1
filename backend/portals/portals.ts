import { setTimeout as sleep } from 'node:timers/promises';
import type { Site } from '#desktop/desktop.ts';
import { esanteAddress, isEsante, serviceOf } from './addresses.ts';
import { forgetRefusal, searchPatient } from './dsp-page.ts';
import type { EsanteSignIn } from './sign-in.ts';

/** One of the eHealth agency's applications for a patient. Its addresses are paths of the agency's website. */
interface Portal {
  /** What opens first, and again after a sign-in. */
  start: string;
  /** Every page of the application begins with it. */
  application: string;
  /** Makes the script that finds the patient. It answers "searched" once it has. */
  search?(matricule: string): string;
  /** A page that shows a refusal, and the script after which the application starts anew. */
  refusal?: { page: string; script: string };
  /** Where to sign in first, and what its page holds once that is done. */
  signIn?: { page: string; done(application: string): string };
}

export const portals = {
  dsp: {
    start: '/dsp-ps/',
    application: '/dsp-ps/',
    search: searchPatient,
    refusal: { page: '/dsp-ps/com/MsgInfo.html', script: forgetRefusal() },
    signIn: {
      page: '/portal/fr/connexion-inscription-19-16.html',
      done: (application) => `a[href^=${JSON.stringify(application)}]`,
    },
  },
  cve: { start: '/cve/auth/health-professional-cas', application: '/cve/' },
} satisfies Record<string, Portal>;
export type PortalName = keyof typeof portals;

/** Takes a portal's window from page to page: through the sign-in, and to the patient. */
export function guide(portal: Portal, matricule: string | null, signIn: EsanteSignIn) {
  const start = esanteAddress(portal.start);
  const application = esanteAddress(portal.application);
  let hasSignedInFirst = false;
  let awaitsSignIn = false;
  let hasForgotten = false;
  let isFound = false;

  return async (site: Site, address: string): Promise<void> => {
    const generation = signIn.pageReady();
    if (!isEsante(address)) return;
    const service = serviceOf(address);
    if (portal.signIn && !hasSignedInFirst && service?.startsWith(application)) {
      hasSignedInFirst = true;
      awaitsSignIn = true;
      return site.goTo(esanteAddress(portal.signIn.page));
    }
    if (address.startsWith(application)) {
      awaitsSignIn = false;
      signIn.signedIn();
      if (portal.refusal && !hasForgotten && address.startsWith(esanteAddress(portal.refusal.page))) {
        hasForgotten = true;
        await site.run(portal.refusal.script);
        return site.goTo(start);
      }
      if (matricule && portal.search && !isFound)
        isFound = (await site.run(portal.search(matricule))) === 'searched';
      return;
    }
    if (service) signIn.loginPageCommitted();
    if (awaitsSignIn && portal.signIn) void returnOnceSignedIn(site, generation, portal.signIn);
    await signIn.drive(site, generation);
  };

  async function returnOnceSignedIn(site: Site, generation: number, { done }: NonNullable<Portal['signIn']>) {
    const isDone = `Boolean(document.querySelector(${JSON.stringify(done(application))}))`;
    const deadline = Date.now() + 15_000;
    while (awaitsSignIn && signIn.isCurrent(generation) && Date.now() < deadline) {
      if (await site.run(isDone).catch(() => false)) {
        awaitsSignIn = false;
        return site.goTo(start).catch(() => {});
      }
      await sleep(100);
    }
  }
}
