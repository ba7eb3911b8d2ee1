/*
 * Writes the first messages of a demo mailbox, for a doctor or for the practice. Up to three
 * patients with an address are taken from the database as senders and recipients, so that the
 * mails fit the demo's records. The messages are drafted with only what is particular to them, and
 * one function then adds ids, dates, flags and the missing fields. The result is what the demo
 * mailbox stores in its JSON file.
 */
import type { EmailAccount, MailAddress } from '#shared/mail/mail.ts';
import type { Database } from '../../../core/database.ts';
import { pdfFromTextPages } from '../../../files/files.ts';

/**
 * The stored form of a message, which must survive JSON: dates are texts and files are encoded.
 * `text` is needed even beside `html`, because search and preview read only the text.
 */
export interface DemoMessage {
  id: string;
  folder: string;
  seen: boolean;
  flagged: boolean;
  date: string;
  subject: string;
  text: string;
  html?: string;
  from: MailAddress;
  to: MailAddress[];
  cc: MailAddress[];
  bcc?: MailAddress[];
  /** The content is in Base64. */
  attachments?: { name: string; contentType: string; content: string }[];
  /** The sender could not be verified. */
  isForged?: boolean;
}

/**
 * Only the subject and the text are required, and `seedMessages` supplies the rest.
 */
type Draft = Pick<DemoMessage, 'subject' | 'text'> & Partial<DemoMessage>;

/** The messages that a demo mailbox starts with, newest first. All senders are made up. */
export async function seedMessages(db: Database, account: EmailAccount): Promise<DemoMessage[]> {
  const me = { name: account.display_name ?? '', address: account.email };
  // Fewer than three matches leave the later names undefined where the list is taken apart.
  const patients = db.all<MailAddress>`SELECT name || ' ' || surname AS name, email AS address FROM patients
    WHERE deleted_at IS NULL AND email LIKE '%@%' ORDER BY id LIMIT 3`;
  const drafts = account.is_practice ? practiceMessages(patients) : await doctorMessages(patients);
  // The position sets age and state: indexes 0 to 3 lie 1, 4, 13 and 28 hours back, and the first
  // three are unread. A draft's own fields override these defaults. `from` is settled after the
  // spread, because a draft can hold an explicit undefined there when patients are lacking, which
  // would erase a default set earlier.
  return drafts.map((draft, index) => ({
    id: String(index + 1),
    folder: 'INBOX',
    seen: index > 2,
    flagged: false,
    date: new Date(Date.now() - (index ** 2 * 3 + 1) * 3_600_000).toISOString(),
    to: [me],
    cc: [],
    ...draft,
    from: draft.from ?? me,
  }));
}

async function doctorMessages([first, second, third]: MailAddress[]): Promise<Draft[]> {
  const colleague = { name: 'Dr Livia Exemple', address: 'cardiologie@example.net' };
  const report = await pdfFromTextPages([
    ['Radiographie du genou droit', '', 'Pas de fracture visible.', 'Document de démonstration.'],
  ]);
  // The order matters, as it decides the dates and which messages are unread. The forged one also
  // carries a file whose name ends in .exe although its type says PDF, an example of an attachment
  // that gets blocked.
  return [
    {
      from: first,
      subject: 'Compte rendu de ma radiographie',
      text: `Bonjour Docteur,\n\nVoici le compte rendu que vous m’aviez demandé. Faut-il que je revienne vous voir ?\n\nMerci,\n${first?.name}`,
      attachments: [attached('Radiographie genou.pdf', 'application/pdf', report)],
    },
    {
      from: second,
      subject: 'Renouvellement de mon ordonnance',
      text: `Bonjour,\n\nMon traitement se termine vendredi. Pourriez-vous renouveler l’ordonnance ?\n\n${second?.name}`,
    },
    {
      from: { name: 'Service des remboursements', address: 'remboursement@example.com' },
      subject: 'Urgent : confirmez vos coordonnées',
      text: 'Un remboursement vous attend. Ouvrez le formulaire joint.',
      html: '<p>Un remboursement vous attend. Ouvrez le formulaire joint ou <a href="https://example.com/connexion">connectez-vous</a>.</p>',
      attachments: [attached('Formulaire.pdf.exe', 'application/pdf', Buffer.from('Démonstration'))],
      isForged: true,
    },
    {
      from: colleague,
      subject: 'Soirée de formation',
      text: 'Notre prochaine soirée porte sur l’insuffisance cardiaque.',
      html: '<h2 style="color:#1864ab">Soirée de formation</h2><p>Notre prochaine soirée porte sur <b>l’insuffisance cardiaque</b>.</p><p><a href="https://example.net/programme">Voir le programme</a></p>',
      flagged: true,
    },
    {
      folder: 'Sent',
      to: third ? [third] : [],
      subject: 'Vos résultats',
      text: 'Bonjour,\n\nVos résultats sont arrivés. Appelez le secrétariat pour en parler.',
    },
    { folder: 'Drafts', to: [colleague], subject: 'Demande d’avis', text: 'Chère consœur,\n\n' },
    { folder: 'Archive', from: third, subject: 'Merci', text: 'Bonjour Docteur,\n\nJe vais beaucoup mieux.' },
  ];
}

/**
 * Both messages fall within the first three positions, so the practice's inbox starts with two
 * unread.
 */
const practiceMessages = ([first, second]: MailAddress[]): Draft[] => [
  {
    from: second,
    subject: 'Déplacer mon rendez-vous',
    text: 'Bonjour,\n\nJ’ai un empêchement jeudi. Auriez-vous une place la semaine prochaine ?',
  },
  {
    from: first,
    subject: 'Copie de ma facture',
    text: 'Bonjour,\n\nPourriez-vous m’envoyer une copie de ma dernière facture ?',
  },
];

/**
 * Encoded because the mailbox is kept as JSON, which can't hold raw bytes; `filesOf` in the demo
 * mailbox decodes it.
 */
const attached = (name: string, contentType: string, bytes: Uint8Array) => ({
  name,
  contentType,
  content: Buffer.from(bytes).toString('base64'),
});
