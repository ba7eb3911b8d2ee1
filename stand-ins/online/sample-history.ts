/** Sample data: the demo's first patients with an e-mail address, each by the number of his card. */
export const samplePatients: readonly [card: number, name: string, email: string, phone: string][] = [
  [1, 'Becker René', 'rene.becker@courriel.example', '+352621000100'],
  [3, 'Kirsch Yvonne', 'yvonne.kirsch@courriel.example', '+352621000878'],
  [5, 'Weis Patrick', 'patrick.weis@courriel.example', '+352661000756'],
  [7, 'Petrović Edin', 'edin.petrovic@courriel.example', '+352661000634'],
  [8, 'Petrović Amina', 'amina.petrovic@courriel.example', '+352661000245'],
  [11, 'Renard Alain', 'alain.renard@courriel.example', '+352621000390'],
  [12, 'Renard Michelle', 'michelle.dubois@courriel.example', '+352691000779'],
  [14, 'Gomes Sandra', 'sandra.gomes@courriel.example', '+352691000657'],
  [18, 'Bianchi Fabio', 'fabio.bianchi@courriel.example', '+352621000924'],
  [21, 'Lefèvre Élodie', 'elodie.lefevre@courriel.example', '+352691000413'],
];

/**
 * Counts back from the present, so the samples keep their age whenever they are read: `hoursAgo(24
 * * 40)` is 40 days ago. The text is in UTC. Each call reads the clock anew, so a time that must
 * be equal in several places has to be taken once and reused.
 */
export const hoursAgo = (hours: number): string => new Date(Date.now() - hours * 3_600_000).toISOString();
