import { text } from '#shared/screen-text.ts';
import type { HelpSection } from '../model.ts';

/** The articles on invoices and payments. */
export const billingSections: readonly HelpSection[] = [
  {
    slug: 'invoice',
    title: text('help.docs.invoice', 'Nouvelle facture'),
    scopes: ['invoice'],
    subsections: [
      {
        slug: 'new-invoice',
        title: text('help.docs.invoice.new-invoice', 'Facturer une visite'),
        words: text(
          'help.docs.invoice.new-invoice.words',
          'tarif, code, acte, payer, paiement direct, CNS, mémoire honoraires, argent, tiers payant, remboursement, devis, paiement par carte, payer en espèces, visite à domicile, majoration, kilomètres, encaisser, encaissement, facturer, faire une facture',
        ),
        steps: [
          {
            page: '/invoices/invoice-step-1',
            actions: [
              { type: 'thill' },
              { wait: '[role=option]' },
              { press: 'Enter' },
              { wait: 'main table input' },
            ],
            arrows: [
              {
                to: 'main table input',
                label: text('help.docs.invoice.new-invoice.1', 'Tapez un code, ou un mot de son libellé.'),
              },
              {
                to: 'main button::-p-text({invoiceStep1.directPayment})',
                label: text(
                  'help.docs.invoice.new-invoice.2',
                  'En paiement direct, le patient ne paie que sa part.',
                ),
              },
              {
                to: 'main button::-p-text({invoiceStep1.toPayment})',
                label: text(
                  'help.docs.invoice.new-invoice.3',
                  'Sinon, choisissez ensuite qui paie et comment.',
                ),
              },
            ],
          },
        ],
      },
    ],
  },
  {
    slug: 'invoice-history',
    title: text('help.docs.invoice-history', 'Factures'),
    scopes: ['invoice-history'],
    subsections: [
      {
        slug: 'find',
        title: text('help.docs.invoice-history.find', 'Retrouver une facture'),
        words: text(
          'help.docs.invoice-history.find.words',
          'annuler, supprimer, corriger, rappel, impayé, réimprimer, copie, duplicata, modifier, effacer, virement, rappel de paiement, impayées, mise en demeure, facture perdue, remboursée, déjà payée, renvoyer, recherche, en double, pas payé, facture fausse, erreur',
        ),
        lead: text(
          'help.docs.invoice-history.find.lead',
          'Un clic sur une facture montre son détail et ce qu’on peut en faire.',
        ),
        steps: [
          {
            page: '/invoices/history',
            actions: [{ wait: 'main [role=grid] tbody tr' }],
            arrows: [
              {
                to: 'main input',
                label: text('help.docs.invoice-history.find.1', 'Cherchez le patient ou le numéro.'),
              },
              {
                to: 'main button::-p-text({topToolbar.unpaid})',
                label: text('help.docs.invoice-history.find.2', 'Voyez ce qui n’est pas encore payé.'),
              },
              {
                to: 'main button[aria-label="{bankReconciliation.title}"]',
                label: text(
                  'help.docs.invoice-history.find.3',
                  'Un extrait de votre banque marque les factures payées.',
                ),
              },
            ],
          },
        ],
      },
    ],
  },
  {
    slug: 'dashboard',
    title: text('help.docs.dashboard', 'Chiffres'),
    scopes: ['dashboard'],
    subsections: [
      {
        slug: 'read',
        title: text('help.docs.dashboard.read', 'Suivre les paiements'),
        words: text(
          'help.docs.dashboard.read.words',
          'caisse, espèces, statistiques, revenu, comptabilité, bilan, chiffre d’affaires, impôts, honoraires du mois, total, clôture, total du jour, journée, recettes, combien, exporter',
        ),
        steps: [
          {
            page: '/invoices/dashboard',
            actions: [{ wait: 'main [role=tab]' }],
            arrows: [
              {
                to: 'main [role=tab]:nth-child(2)',
                label: text('help.docs.dashboard.read.1', 'Comparez ce qui est payé et ce qui est facturé.'),
              },
              {
                to: 'main [role=radiogroup]',
                label: text('help.docs.dashboard.read.2', 'Choisissez la période.'),
              },
              {
                to: 'main table a',
                label: text('help.docs.dashboard.read.3', 'Ces liens ouvrent les factures impayées.'),
              },
            ],
          },
        ],
      },
    ],
  },
  {
    slug: 'healthnet',
    title: text('help.docs.healthnet', 'HealthNet'),
    scopes: ['healthnet'],
    subsections: [
      {
        slug: 'follow',
        title: text('help.docs.healthnet.follow', 'Suivre les prises en charge'),
        words: text('help.docs.healthnet.follow.words', 'kiné, infirmier, séance, accord, CNS'),
        steps: [
          {
            page: '/healthnet',
            account: 3,
            actions: [{ wait: 'main [role=tab], main table' }],
            arrows: [
              {
                to: '#navbar-healthnet',
                label: text(
                  'help.docs.healthnet.follow.1',
                  'Le chiffre rouge compte ce qui demande votre attention.',
                ),
              },
              {
                to: 'main [role=tab]',
                label: text(
                  'help.docs.healthnet.follow.2',
                  'Chaque onglet montre une étape, de l’ordonnance au paiement.',
                ),
              },
            ],
          },
        ],
      },
    ],
  },
];
