/** How the domains of public mail providers begin: an address there says nothing about whom it belongs to. */
export const publicMailFirstLabels: ReadonlySet<string> = new Set(
  `gmail googlemail yahoo ymail rocketmail hotmail outlook live msn aol aim icloud me mac proton protonmail pm yandex ya
  mail email inbox bk list rambler ukr i meta gmx web t-online freenet posteo orange wanadoo free laposte sfr bbox skynet
  telenet libero tiscali sapo seznam centrum abv hot windowslive online pt vo tango visual internet school qq 163 126 zoho
  fastmail tutanota tuta mailbox lycos bluewin sunrise arcor wp onet interia o2 op post rediffmail hushmail passinbox`
    .split(/\s+/)
    .filter(Boolean),
);

/** Words that mark the mailbox of a desk, which many people share. */
export const roleMailboxWords: ReadonlySet<string> = new Set(
  `info reception admin office contact secretariat secretaire migrants foyer accueil hello mail noreply service bureau
  direction team support sales jobs welcome postmaster webmaster staff`
    .split(/\s+/)
    .filter(Boolean),
);

/** Correct spellings, to which a misspelt domain may be corrected. */
export const knownMailDomains: ReadonlySet<string> = new Set([
  'gmail.com',
  'googlemail.com',
  'yahoo.com',
  'yahoo.fr',
  'hotmail.com',
  'hotmail.fr',
  'outlook.com',
  'outlook.fr',
  'live.com',
  'icloud.com',
  'pt.lu',
  'vo.lu',
  'internet.lu',
  'orange.fr',
  'wanadoo.fr',
  'laposte.net',
  'gmx.de',
  'web.de',
  'skynet.be',
]);

/** Misspelt providers that are more than one letter away, or near to several. */
export const mailDomainTypos: Readonly<Record<string, string>> = {
  gamil: 'gmail.com',
  gmial: 'gmail.com',
  gmai: 'gmail.com',
  gmal: 'gmail.com',
  gmil: 'gmail.com',
  hotmial: 'hotmail.com',
  hotmal: 'hotmail.com',
  homtail: 'hotmail.com',
  outlok: 'outlook.com',
  outloock: 'outlook.com',
  yaho: 'yahoo.com',
  iclould: 'icloud.com',
};
