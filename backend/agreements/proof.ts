/*
 * Turns an accepted agreement into a PDF that holds the accepted text, a signature block and the
 * technical evidence. The data is laid out as one French HTML page, which a hidden desktop window
 * prints with the shared page header. Whether a receipt is given steers the wording: with one, the
 * page speaks of an address confirmed by a one-time code and shows the server's times; without
 * one, it says that no code was involved. Nothing is checked or stored here, so the caller must
 * pass values that it has already verified.
 */
import { agreementTypeDisplayName, type Confirmations } from '#shared/agreements/agreements.ts';
import { html, type Printable, raw } from '#shared/documents/html.ts';
import { desktop } from '../core/processes/desktop.ts';
import { pageHeaderTemplate } from '../printing/operations.ts';

/**
 * The input of the page. When signing calls it, `text`, `signed` and `receipt` come from an
 * archive that has passed checkReceipt.
 */
interface Proof {
  type: string;
  /** The accepted HTML. */
  text: string;
  signed: {
    agreementVersion: number;
    acceptedAt: string;
    doctorName: string;
    doctorCode: string;
    doctorEmail: string;
    agreementHash: string;
    /**
     * May be missing, in which case its line shows a dash.
     */
    documentTemplateHash?: string;
    /**
     * Loosely typed because it comes from the archived package. The page reads platform, release
     * and appVersion from it and has a fallback for each.
     */
    systemInfo: Record<string, unknown>;
    readingTime: number;
    scrollPercentage: number;
    scrollEventsCount: number;
    confirmations: Confirmations['details'];
    /**
     * The thresholds that applied at signing time, printed next to the measured values.
     */
    requirements: { minReadingTimeSeconds: number; minScrollPercentage: number };
  };
  /**
   * The hash of the whole acceptance package, not of the text; that one is signed.agreementHash.
   */
  packageHash: string;
  /** Only when the address was confirmed by a code. */
  receipt?: { id: number; verifiedEmail: string; verifiedAt: string; receivedAt: string };
}

/** The accepted text, followed by the signature and the evidence, as a PDF. */
export const buildAgreementProof = async (proof: Proof): Promise<Uint8Array> =>
  desktop().hidden.pdf(await proofPage(proof), { header: pageHeaderTemplate() });

/**
 * Formats one instant for a given zone and names the zone, so that the local and UTC lines can't
 * be confused. 2024-01-15T12:00:00Z reads 13:00:00 for Europe/Luxembourg and 12:00:00 for UTC.
 */
const timeIn = (timeZone: string, moment: string) =>
  `${new Date(moment).toLocaleString('fr-LU', { dateStyle: 'long', timeStyle: 'medium', timeZone })} (${timeZone})`;
/**
 * A falsy value prints as a dash, and that includes the number 0. A count that may be 0 must be
 * passed as a string, as is done for the scroll events: '0' is truthy and gets printed.
 */
const line = (label: string, value: Printable) => html`<p><b>${label}&nbsp;:</b> ${value || '—'}</p>`;
/**
 * Without a hash, `&&` passes the falsy value on and `line` prints its dash instead of an empty
 * code element.
 */
const hashLine = (label: string, hash?: string) => line(label, hash && html`<code>${hash}</code>`);
/** French typography keeps a colon or semicolon with the word before it. */
const sentence = (text: string) => text.replace(/ ([:;])/g, '\u00a0$1');

/**
 * A section is kept on one page where it fits. Hashes may break at any character, since 64 hex
 * digits offer no space to wrap at.
 */
const style = `@page { size: A4; margin: 12mm 8mm }
  body { font: 12px/1.45 sans-serif; margin: 20px }
  table { border-collapse: collapse } th, td { border: 1px solid #999; padding: 3px 6px; text-align: left }
  hr { border: 0; border-top: 3px solid; margin: 24px 0 }
  section { break-inside: avoid; margin-bottom: 16px } section p { margin: 2px 0 } section h3 { margin: 12px 0 4px }
  .proof { border: 1px solid #555; background: #f5f5f5; padding: 4px 16px 12px }
  .proof h2, .about { text-align: center } .about, code, small { font-size: 10px } code { word-break: break-all }
  .important { background: #fff3c4; padding: 8px }`;

/**
 * Prepares the values that occur twice or depend on the receipt, then fills the page in one
 * template.
 */
async function proofPage({ type, text, signed, packageHash, receipt }: Proof): Promise<string> {
  // Imported on demand, so the converter is loaded when a proof is built and not when the module
  // starts. It converts the labels of the confirmations below.
  const { agreementHtmlToBasicHtml } = await import('#shared/agreements/agreement-html.ts');
  // This is the zone of the machine that builds the PDF. Luxembourg steps in when the runtime
  // reports none.
  const zone = Intl.DateTimeFormat().resolvedOptions().timeZone || 'Europe/Luxembourg';
  const [local, utc] = [timeIn(zone, signed.acceptedAt), timeIn('UTC', signed.acceptedAt)];
  // An archived package may have an empty systemInfo, because its schema falls back to {}. The
  // defaults keep "undefined" out of the page.
  const { platform = '—', release = '', appVersion = '' } = signed.systemInfo;
  // A minimum of 0 seconds counts as no requirement and isn't mentioned. With 42 seconds read, a
  // minimum of 0 prints "42 secondes", and 30 prints "42 secondes (minimum requis : 30s)".
  const { minReadingTimeSeconds: minSeconds, minScrollPercentage: minScroll } = signed.requirements;
  const elapsed = "Temps écoulé entre l'ouverture et la validation";
  const seconds = `${signed.readingTime} secondes`;
  // The basis and the scope must follow the receipt together: without one, the page may not claim
  // that a code or the server confirmed anything.
  const basis = receipt
    ? 'nom et code médecin déclarés par le médecin dans sa fiche ; adresse professionnelle confirmée par un code à usage unique'
    : 'profil professionnel du médecin authentifié dans l’application, sans code à usage unique';
  const scope = receipt
    ? 'Le serveur a vérifié le code à usage unique, la version du modèle, le texte rendu et les confirmations requises avant d’archiver la validation.'
    : 'La validation a été enregistrée par l’application après l’acceptation des confirmations requises et les indicateurs de lecture repris ci-dessus (position de défilement et temps écoulé) ; aucun code à usage unique n’est intervenu dans cette procédure.';

  // The accepted text goes in through `raw` because it is itself HTML and has to appear as the
  // doctor accepted it. Parts behind `receipt &&` belong to signatures confirmed by a code.
  return String(html`<!doctype html><html lang="fr"><meta charset="utf-8">
    <title>Accord utilisateur - dossier de validation électronique</title><style>${raw(style)}</style>
    ${raw(text)}<hr>
    <section><h2>SIGNATURE ÉLECTRONIQUE DE L’ACCORD</h2>
      ${line('Médecin', signed.doctorName)}${line('Code médecin', signed.doctorCode)}
      ${line('Date et heure (local)', local)}${line('Date et heure (UTC)', utc)}
      ${line('Version', signed.agreementVersion)}${line('Document', agreementTypeDisplayName(type))}
    </section>
    <section class="proof"><h2>DOSSIER DE VALIDATION ÉLECTRONIQUE</h2>
      <p class="about">Ce dossier récapitule les éléments techniques archivés lors d’une signature électronique simple.</p>
      <h3>1. Identification du signataire</h3>
      ${line('Nom complet', signed.doctorName)}${line('Code médecin', signed.doctorCode)}
      ${line(`Adresse professionnelle ${receipt ? 'confirmée' : 'déclarée'}`, signed.doctorEmail)}
      ${receipt && line('Confirmation du code reçue à', timeIn('UTC', receipt.verifiedAt))}
      ${line('Base d’identification', sentence(basis))}${line('Qualité', 'Professionnel de santé')}
      <h3>2. Informations temporelles</h3>
      ${line('Heure déclarée par l’application (local)', local)}${line('Heure déclarée par l’application (UTC)', utc)}
      ${receipt && line('Heure de réception du serveur (UTC)', timeIn('UTC', receipt.receivedAt))}
      ${receipt && line('Référence de quittance serveur', receipt.id)}${line(elapsed, seconds)}
      <h3>3. Preuves techniques (intégrité et traçabilité)</h3>
      ${line('Système d’exploitation', `${platform} ${release}`)}${line('Version de l’application', String(appVersion))}
      ${hashLine('Empreinte SHA-256 du modèle publié', signed.documentTemplateHash)}
      ${hashLine('Empreinte SHA-256 du contenu approuvé', signed.agreementHash)}
      <p><small><i>(Ces empreintes permettent de comparer les octets archivés avec le modèle et le texte présentés.)</i></small></p>
      ${hashLine('Empreinte SHA-256 du paquet d’acceptation', packageHash)}
      <h3>4. Indicateurs d’interaction déclarés par l’application</h3>
      ${line('Position maximale de défilement', sentence(`${signed.scrollPercentage}% (seuil appliqué : ${minScroll}%)`))}
      ${line('Événements de défilement comptabilisés', String(signed.scrollEventsCount))}
      ${line(elapsed, sentence(minSeconds ? `${seconds} (minimum requis : ${minSeconds}s)` : seconds))}
      ${signed.confirmations.map(
        ({ label, checked }) =>
          html`<p>${raw(agreementHtmlToBasicHtml(label))} <b>${checked ? '✓ OUI' : '✗ NON'}</b></p>`,
      )}
      <h3>Portée du dossier</h3>
      <p>${sentence(scope)} Les empreintes SHA-256 sont des moyens de comparaison technique&nbsp;; elles ne constituent
        pas, à elles seules, une signature qualifiée ni une marque de temps qualifiée.</p>
      <p>Conservez ce dossier ${receipt && 'et la copie serveur '}avec les documents contractuels de la pratique.</p>
    </section>
    <section><h3>Validité juridique – force probante</h3>
      <ul><li><b>Règlement eIDAS (UE) n° 910/2014</b> – identification électronique et services de confiance</li>
        <li><b>Code civil luxembourgeois (art. 1322-1)</b> – force probante de l’écrit électronique</li>
        <li><b>Loi luxembourgeoise du 14 août 2000</b> sur le commerce électronique</li></ul>
      <p><b>Base juridique &amp; conservation (journaux techniques)&nbsp;:</b> traitements nécessaires à l’exécution du
        contrat (art. 6(1)(b) RGPD) et, le cas échéant, intérêt légitime (art. 6(1)(f)); conservation pendant 10 ans puis
        suppression/anonymisation.</p>
      <p><b>Garanties d’intégrité&nbsp;:</b></p>
      <ul><li>Empreintes cryptographiques SHA-256 pour le contenu et le paquet d’acceptation</li>
        <li>Horodatage précis (et le cas échéant, marque de temps qualifiée)</li>
        <li>Traçabilité de lecture confirmant l’acceptation éclairée</li>
        <li>Identification liée au compte utilisateur authentifié</li></ul>
      <p class="important"><b>IMPORTANT&nbsp;:</b> Ce document a la même valeur juridique qu’un document signé sur papier.
        Conservez-le avec vos autres documents contractuels importants.</p>
    </section>`);
}
