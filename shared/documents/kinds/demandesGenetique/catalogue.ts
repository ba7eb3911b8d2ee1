/**
 * Holds the choices of a genetics request as plain data and offers them in two shapes. The
 * catalogue keeps them by section, each with a tree of indications and a list of analyses, and an
 * item can carry further inputs that go with its tick. When the module loads, withChildren
 * flattens all sections into geneticsIndications and geneticsAnalyses, with a parent placed before
 * its children. The flat lists hold the same objects as the catalogue, not copies, so an item
 * changed through one shape is changed in the other.
 */
export interface GeneticsItem {
  /** Unique in the whole catalogue. */
  key: string;
  /**
   * Labels can repeat, so they do not identify an item: 'CFTR' is the label of both pediaCftr and
   * gastroCftr, and 'Génotypage APOE' that of hlaApoe and neuroApoe. Code that has to find an item
   * must use its key.
   */
  label: string;
  /**
   * Finer choices below this one. A child is a full item with its own key, so it can have a detail
   * text, as reproFeminineAutre does under reproInfertiliteFeminine. The type allows any depth and
   * withChildren follows it, though the catalogue goes one level down. Nothing in this data ticks
   * a parent when its child is ticked, or the other way round.
   */
  children?: GeneticsItem[];
  /** It may have been true only when the document was written. */
  isPassing?: boolean;
  /** The label of a free text that goes with the tick. */
  detail?: string;
  /** Measured values that are asked for with the tick. */
  values?: { key: string; label: string }[];
  /** A question that is stored as one of two further ticks. */
  ouiNon?: { label: string; oui: string; non: string };
  /**
   * Fixed advice that belongs to the item, such as what to enclose or when to take the sample.
   * Unlike detail it names no input, so there is no answer to keep for it.
   */
  note?: string;
  /** The variants of an analysis. They are shown, but not stored. */
  options?: string[];
}

/**
 * One medical field with its reasons for testing and its tests. The two lists are not linked: no
 * indication names the analyses that suit it, so the data alone cannot suggest hlaB27 when
 * hlaSpondylarthrite is ticked. An item that matters in two fields is entered in both, each time
 * under another key.
 */
interface GeneticsSection {
  /**
   * Names the section, not a tick. It cannot be worked out from the item keys, which often begin
   * with a shorter form: the items of hematologie start with hemato, and those of
   * gastroenterologie with gastro.
   */
  key: string;
  title: string;
  /**
   * The tree with the richer items: children, values, ouiNon and isPassing are used in this list
   * and not among the analyses. neuroNeuropathie combines several of them, with a detail text, a
   * yes or no question and two children, so it is a good item to try when the display or the
   * printing of items changes.
   */
  indications: GeneticsItem[];
  /**
   * options is used in this list only, on pediaDmd, pediaCftr and gastroCftr. Because the variants
   * are not stored, a tick on pediaCftr records that CFTR was asked for, but not whether the
   * frequent mutations or the whole gene was meant.
   */
  analyses: GeneticsItem[];
}

/**
 * Makes the open choice that ends each list of a section, with a free text beside the tick. The
 * label is the same every time, so the key passed in is all that tells two of them apart:
 * hlaIndicationAutre and hlaAnalyseAutre both read 'Autre'. A section therefore needs a different
 * key for each of its lists, and another one for a group of children such as reproFeminineAutre.
 */
const other = (key: string): GeneticsItem => ({ key, label: 'Autre', detail: 'préciser' });

/**
 * The order of sections and items carries over to the flat lists below, so moving an entry moves
 * it there too. A tick is stored under its key: a label can be reworded freely, but a renamed key
 * would no longer match what documents have saved under the old one. The prefix helps to keep keys
 * unique, as when the FMR1 repeat count appears as reproFmr1 and neuroFmr1. A new key must also
 * differ from those inside values and ouiNon, for example gastroWilsonCupremie or
 * neuroSymetriqueOui.
 */
export const geneticsCatalogue: readonly GeneticsSection[] = [
  {
    key: 'hla',
    title: 'HLA et pharmacogénétique',
    indications: [
      { key: 'hlaGluten', label: 'Susceptibilité au gluten' },
      { key: 'hlaGilbert', label: 'Maladie de Meulengracht (syndrome de Gilbert)' },
      { key: 'hlaBehcet', label: 'Maladie de Behçet' },
      { key: 'hlaUveite', label: 'Uvéite' },
      { key: 'hlaSpondylarthrite', label: 'Spondylarthrite' },
      { key: 'hlaPreTransplantation', label: 'Bilan pré-transplantation' },
      { key: 'hlaMavacamten', label: 'Traitement mavacamten (CAMZYOS)' },
      { key: 'hlaLecanemab', label: 'Traitement Lecanemab' },
      { key: 'hlaThiopurines', label: 'Avant traitement aux thiopurines' },
      other('hlaIndicationAutre'),
    ],
    analyses: [
      { key: 'hlaDq2Dq8', label: 'HLA-DQ2/DQ8' },
      { key: 'hlaUgt1a1', label: 'UGT1A1' },
      { key: 'hlaB51', label: 'HLA-B51' },
      { key: 'hlaB27', label: 'HLA-B27' },
      {
        key: 'hlaPreTransplantationAnalyse',
        label: 'HLA pré-transplantation',
        note: 'Merci de joindre le formulaire du laboratoire destinataire',
      },
      { key: 'hlaCyp2c19', label: 'CYP2C19 génotypage ciblé *2 *3 *17' },
      { key: 'hlaApoe', label: 'Génotypage APOE' },
      { key: 'hlaTpmt', label: 'TPMT' },
      other('hlaAnalyseAutre'),
    ],
  },
  {
    key: 'reproduction',
    title: 'Reproduction',
    indications: [
      {
        key: 'reproInfertiliteMasculine',
        label: 'Infertilité masculine',
        children: [
          { key: 'reproAzoospermieSecretoire', label: 'Azoospermie sécrétoire' },
          { key: 'reproAzoospermieExcretoire', label: 'Azoospermie excrétoire (ABCD)' },
          { key: 'reproOats', label: 'OATS' },
          { key: 'reproCryptozoospermie', label: 'Cryptozoospermie' },
        ],
      },
      {
        key: 'reproInfertiliteFeminine',
        label: 'Infertilité féminine',
        children: [
          { key: 'reproIop', label: 'Insuffisance Ovarienne Primaire (IOP)' },
          other('reproFeminineAutre'),
        ],
      },
      {
        key: 'reproFaussesCouches',
        label: 'Fausse couche à répétition (> 2)',
        detail: 'Le nom du conjoint et/ou matricule',
      },
      { key: 'reproPreFiv', label: 'Bilan pré-FIV ou pré-DPI', detail: 'Le nom du conjoint et/ou matricule' },
      other('reproIndicationAutre'),
    ],
    analyses: [
      { key: 'reproCaryotype', label: 'Caryotype sanguin (Merci de joindre un tube héparine)' },
      { key: 'reproAzf', label: 'Microdélétions du chromosome Y (AZF)' },
      { key: 'reproFmr1', label: 'Nombre de répétition CGG du gène FMR1 (Premutation FMR1)' },
      { key: 'reproCftr', label: 'Mutations les plus fréquentes du gène CFTR' },
      { key: 'reproCyp21a2', label: 'Séquençage du CYP21A2 (hyperplasie congénitales des surrénales)' },
      other('reproAnalyseAutre'),
    ],
  },
  {
    key: 'hematologie',
    title: 'Hématologie',
    indications: [
      {
        key: 'hematoDepistage',
        label: 'Dépistage systématique (conseil génétique dans le cadre d’une grossesse, origine ethnique)',
        children: [
          { key: 'hematoDepistageGrossesse', label: 'Grossesse en cours', isPassing: true },
          { key: 'hematoDepistagePma', label: 'Bilan avant PMA' },
        ],
      },
      { key: 'hematoAntecedentFamilial', label: 'Antécédent familial', detail: 'préciser' },
      {
        key: 'hematoMicrocytose',
        label: 'Bilan étiologique d’une microcytose et/ou polyglobulie inexpliquée',
      },
      {
        key: 'hematoHemoglobinopathie',
        label: 'Suivi d’une hémoglobinopathie connue',
        detail: 'préciser laquelle',
      },
      { key: 'hematoVariantHb', label: 'Découverte fortuite d’un variant d’Hb lors du dosage HbA1C' },
      { key: 'hematoAnemieHemolytique', label: 'Bilan étiologique d’une anémie hémolytique' },
      { key: 'hematoThrombophilie', label: 'Bilan thrombophilie' },
      { key: 'hematoNeutropenieCyclique', label: 'Neutropénie cyclique' },
      { key: 'hematoThrombocytose', label: 'Thrombocytose / Erythrocytose héréditaire' },
      other('hematoIndicationAutre'),
    ],
    analyses: [
      {
        key: 'hematoEtudeHb',
        label:
          'Etude de l’hémoglobine (Séparation de l’Hb, dosage d’HbA2 et d’HbF, étude moléculaire d’α- et β-thalassémies)',
        note: 'Joindre impérativement une NFS récente et les valeurs de la ferritine.',
      },
      { key: 'hematoFacteurV', label: 'Facteur V-Leiden (R506Q)' },
      { key: 'hematoFacteurII', label: 'Facteur II - Prothrombine (G20210A)' },
      { key: 'hematoPai1', label: 'PAI-1 (4G/5G dans la région promotrice du gène)' },
      {
        key: 'hematoMthfr',
        label: 'MTHFR (c.C677T et c.A1298C) (Si taux sanguin d’homocysteine > 50µmol/L)',
      },
      other('hematoAnalyseAutre'),
    ],
  },
  {
    key: 'pediatrie',
    title: 'Pédiatrie',
    indications: [
      { key: 'pediaAutisme', label: 'Trouble du spectre autistique' },
      {
        key: 'pediaRetardDeveloppement',
        label: 'Retard de développement / déficience intellectuelle (Si QI<70)',
      },
      { key: 'pediaEpilepsie', label: 'Épilepsie' },
      { key: 'pediaHypotonie', label: 'Hypotonie néonatale' },
      { key: 'pediaMyopathie', label: 'Myopathie et déficit musculaire' },
      { key: 'pediaSteinert', label: 'Myotonie de Steinert' },
      { key: 'pediaDuchenne', label: 'Myopathie Duchenne ou de Becker (joindre résultats CPK)' },
      { key: 'pediaSma', label: 'Amyotrophie spinale infantile (SMA)' },
      { key: 'pediaMucoviscidose', label: 'Mucoviscidose', note: 'Joindre test de la sueur si disponible' },
      { key: 'pediaRetardCroissance', label: 'Retard de croissance / retard statural / Petite taille' },
      other('pediaIndicationAutre'),
    ],
    analyses: [
      { key: 'pediaXFragile', label: 'Syndrome de l’X fragile (Nombre de répétition CGG du gène FMR1)' },
      {
        key: 'pediaAcgh',
        label: 'aCGH',
        note: 'Joindre un prélèvement de sang périphérique (EDTA) de chacun des parents',
      },
      { key: 'pediaSnrpn', label: 'Methylation de SNRPN (Prader-wili/Angelmann)' },
      { key: 'pediaPanelEpilepsie', label: 'Panel Epilepsie' },
      { key: 'pediaPanelMyopathie', label: 'Panel myopathie' },
      {
        key: 'pediaDmd',
        label: 'Analyse du gène DMD',
        options: ['Recherche des délétions /duplication.', 'Séquençage du gène complet.'],
      },
      { key: 'pediaSmn', label: 'Nombre de copie des gènes SMN1 et SMN2' },
      { key: 'pediaDm', label: 'Nombre de répétition du gène DM1 (Steinert)' },
      {
        key: 'pediaCftr',
        label: 'CFTR',
        options: [
          'Mutations les plus fréquentes',
          'Séquençage du gène complet (après accord du laboratoire)',
        ],
      },
      other('pediaAnalyseAutre'),
    ],
  },
  {
    key: 'neurologie',
    title: 'Neurologie',
    indications: [
      { key: 'neuroDemence', label: 'Syndrome Démentiel', detail: 'âge de début' },
      { key: 'neuroParkinson', label: 'Syndrome de Parkinson' },
      { key: 'neuroEpilepsie', label: 'Epilepsie' },
      { key: 'neuroAtaxie', label: 'Ataxie / Chorée / Dyskinésie / Dystonie', detail: 'âge de début' },
      { key: 'neuroMyopathie', label: 'Myopathie', detail: 'âge de début' },
      { key: 'neuroHuntington', label: 'Chorée de Huntington' },
      {
        key: 'neuroNeuropathie',
        label: 'Neuropathie périphérique',
        detail: 'âge de début',
        ouiNon: { label: 'Symétrique', oui: 'neuroSymetriqueOui', non: 'neuroSymetriqueNon' },
        children: [
          { key: 'neuroSensitive', label: 'Sensitive' },
          { key: 'neuroMotrice', label: 'motrice' },
        ],
      },
      { key: 'neuroSla', label: 'Sclérose latérale amyotrophique (SLA)' },
      { key: 'neuroNarcolepsie', label: 'Narcolepsie' },
      { key: 'neuroMigraine', label: 'Migraine hémiplégique' },
      { key: 'neuroCadasil', label: 'CADASIL' },
      { key: 'neuroLecanemab', label: 'Traitement Lecanemab' },
      other('neuroIndicationAutre'),
    ],
    analyses: [
      { key: 'neuroPanelEpilepsie', label: 'Panel épilepsie' },
      { key: 'neuroPanelMyopathie', label: 'Panel myopathie' },
      { key: 'neuroFmr1', label: 'Nombre de répétition CGG du gène FMR1' },
      { key: 'neuroPanelMouvements', label: 'Panel de gènes mouvement anormaux' },
      { key: 'neuroPanelSla', label: 'Panel de gènes SLA' },
      {
        key: 'neuroC9orf72',
        label: 'Nombre de répétitions C9orf72',
        note: 'prélèvement Lundi/Mardi, acheminement sous 24h',
      },
      { key: 'neuroPmp22', label: 'Analyse ciblée du gène PMP22' },
      { key: 'neuroPanelNeuropathie', label: 'Analyse du panel neuropathie' },
      { key: 'neuroNotch3', label: 'Analyse ciblée du gène NOTCH3' },
      { key: 'neuroHlaDqb1', label: 'HLA-DQB1*06:02' },
      { key: 'neuroApoe', label: 'Génotypage APOE' },
      other('neuroAnalyseAutre'),
    ],
  },
  {
    key: 'cardiologie',
    title: 'Cardiologie',
    indications: [
      { key: 'cardioCardiopathie', label: 'Cardiopathie dilatée / hypertrophique / arythmogène' },
      { key: 'cardioFabry', label: 'Maladie de Fabry' },
      { key: 'cardioAmylose', label: 'Amylose cardiaque' },
      { key: 'cardioQtLong', label: 'Syndrome du QT long / Syndrome de Brugada' },
      { key: 'cardioAnevrysme', label: 'Anévrysme / dissection aortique' },
      { key: 'cardioMavacamten', label: 'Traitement mavacamten (CAMZYOS)' },
      other('cardioIndicationAutre'),
    ],
    analyses: [
      { key: 'cardioGla', label: 'Analyse du gène GLA (Fabry)' },
      { key: 'cardioTtr', label: 'Analyse du gène TTR (Amyloïdose)' },
      { key: 'cardioPanelRythme', label: 'Panel trouble du rythme cardiaque' },
      { key: 'cardioPanelCardiomyopathie', label: 'Panel Cardiomyopathie' },
      {
        key: 'cardioPanelConjonctif',
        label: 'Panel anomalie du tissu conjonctif (Syndrome de Marfan, Loeys-Dietz,…)',
      },
      { key: 'cardioCyp2c19', label: 'CYP2C19 génotypage ciblé *2 *3 *17' },
      other('cardioAnalyseAutre'),
    ],
  },
  {
    key: 'gastroenterologie',
    title: 'Gastro-entérologie',
    indications: [
      { key: 'gastroPancreatite', label: 'Pancréatite chronique héréditaire' },
      { key: 'gastroAlpha1', label: 'Déficit en Alpha Anti-trypsine' },
      { key: 'gastroCholestase', label: 'Cholestase / Diarrhée chronique' },
      { key: 'gastroHemochromatose', label: 'Hémochromatose / Surcharge en fer' },
      {
        key: 'gastroWilson',
        label: 'Maladie de Wilson',
        values: [
          { key: 'gastroWilsonCeruloplasmine', label: 'Céruloplasmine' },
          { key: 'gastroWilsonCupremie', label: 'Cuprémie' },
        ],
      },
      other('gastroIndicationAutre'),
    ],
    analyses: [
      {
        key: 'gastroCftr',
        label: 'CFTR',
        options: [
          'Mutations les plus fréquentes.',
          'Séquençage du gène complet (après accord du laboratoire)',
        ],
      },
      { key: 'gastroSerpina1', label: 'Analyse du gène SERPINA1' },
      { key: 'gastroAtp7b', label: 'Analyse du gène ATP7B (Maladie de Wilson)' },
      { key: 'gastroHfe', label: 'Mutations fréquentes HFE (C282Y, H63D)' },
      { key: 'gastroPanelPancreatites', label: 'Panel de gènes pancréatites chroniques' },
      other('gastroAnalyseAutre'),
    ],
  },
  {
    key: 'endocrinologie',
    title: 'Endocrinologie',
    indications: [
      {
        key: 'endoMody',
        label: 'Diabète MODY',
        values: [
          { key: 'endoModyHba1c', label: 'HbA1C' },
          { key: 'endoModyScore', label: 'MODY Probability Calculator Score (%)' },
          { key: 'endoModyTraitement', label: 'Traitement actuel' },
        ],
      },
      {
        key: 'endoHypercholesterolemie',
        label: 'Hypercholestérolémie familiale',
        values: [
          { key: 'endoHypercholesterolemieLdl', label: 'Valeur LDL-cholestérol' },
          { key: 'endoHypercholesterolemieDlcn', label: 'Score DLCN' },
        ],
      },
      { key: 'endoHyperplasie', label: 'Hyperplasie congénitale des surrénales, bloc 21-hydroxylase' },
      { key: 'endoHypogonadismeHypo', label: 'Hypogonadisme hypogonadotrope' },
      {
        key: 'endoHypogonadismeHyper',
        label: 'Hypogonadisme hypergonadotrope (Insuffisance Ovarienne primitive)',
      },
      { key: 'endoDsd', label: 'Trouble du développement sexuel (joindre résultat du caryotype)' },
      {
        key: 'endoPetiteTaille',
        label: 'Petite taille (joindre résultat du caryotype pour les filles ou autres examens)',
      },
      other('endoIndicationAutre'),
    ],
    analyses: [
      { key: 'endoPanelMody', label: 'Séquençage de panel MODY' },
      { key: 'endoPanelHypercholesterolemie', label: 'Séquençage de panel Hypercholestérolémie familiale' },
      { key: 'endoPanelDsd', label: 'Séquençage de panel trouble du développement sexuel' },
      { key: 'endoPanelHypogonadisme', label: 'Séquençage de panel Hypogonadisme' },
      { key: 'endoPanelPetiteTaille', label: 'Séquençage de panel Petite taille' },
      { key: 'endoShox', label: 'Analyse du gène SHOX (MLPA/séquençage du gène)' },
      { key: 'endoSry', label: 'Analyse du gène SRY' },
      other('endoAnalyseAutre'),
    ],
  },
  {
    key: 'nephrologie',
    title: 'Néphrologie',
    indications: [
      { key: 'nephroPolykystose', label: 'Polykystose rénale' },
      { key: 'nephroAlport', label: 'Syndrome d’Alport' },
      { key: 'nephroLithiase', label: 'Lithiase / néphrocalcinose' },
      { key: 'nephroShu', label: 'Syndrome Hémolytique et urémique – SHU' },
      { key: 'nephroFsgs', label: 'Glomérulosclérose segmentaire et focale – FSGS' },
      { key: 'nephroNephronophtise', label: 'Néphronophtise' },
      { key: 'nephroTubulopathie', label: 'Tubulopathie interstitielle' },
      { key: 'nephroHyperaldosteronisme', label: 'Hyperaldostéronisme familial' },
      other('nephroIndicationAutre'),
    ],
    analyses: [
      { key: 'nephroPanelPolykystose', label: 'Séquençage de panel polykystose rénale' },
      { key: 'nephroPanelLithiase', label: 'Séquençage de panel lithiase / néphrocalcinose' },
      { key: 'nephroPanelTubulopathies', label: 'Séquençage de panel Tubulopathies' },
      { key: 'nephroPanelAlport', label: 'Séquençage de panel Alport' },
      { key: 'nephroPanelFsgs', label: 'Séquençage de panel FSGS' },
      { key: 'nephroPkd', label: 'Analyse du gène PKD1 et 2' },
      { key: 'nephroCd46', label: 'Analyse du gène CD46 (SHU)' },
      other('nephroAnalyseAutre'),
    ],
  },
];

/**
 * Walks the tree depth first and puts each item right before its own children. From
 * reproInfertiliteFeminine and reproFaussesCouches it makes reproInfertiliteFeminine, reproIop,
 * reproFeminineAutre, reproFaussesCouches. An item without children gives an empty inner list,
 * which ends the recursion. Parents keep their children property, so code that loops over the
 * result must not descend into children again, or it would meet them twice. The keys in values and
 * ouiNon belong to no item of their own and have to be read from the item that holds them.
 */
const withChildren = (items: GeneticsItem[]): GeneticsItem[] =>
  items.flatMap((item) => [item, ...withChildren(item.children ?? [])]);

/**
 * The inner flatMap joins the top items of the sections in catalogue order, and withChildren then
 * adds the nested ones: neuroNeuropathie is followed by neuroSensitive and neuroMotrice before
 * neuroSla. The list no longer shows which section an item came from, so code that needs section
 * titles has to use geneticsCatalogue. It is built once at load time, so an item pushed into a
 * section later would not appear here.
 */
export const geneticsIndications = withChildren(geneticsCatalogue.flatMap(({ indications }) => indications));
/**
 * No analysis has children at present, so this equals the joined lists, from hlaDq2Dq8 to
 * nephroAnalyseAutre. Going through withChildren all the same means that a nested analysis added
 * to the catalogue is picked up without a change here.
 */
export const geneticsAnalyses = withChildren(geneticsCatalogue.flatMap(({ analyses }) => analyses));
