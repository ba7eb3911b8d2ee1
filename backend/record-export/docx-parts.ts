/**
 * Builds the fixed frame of a Word file as a map from each path in the package to its XML text.
 * The content types say what each part is, the relationships lead from the package to the document
 * and on to its side parts, and the styles and the numbering hold what the paragraphs in docx.ts
 * refer to by id. The texts carry no XML declaration, as docx.ts puts one before each. Spacing
 * counts in twentieths of a point and type in half-points, with values that follow the style sheet
 * in blocks.ts.
 */
const SCHEMAS = 'http://schemas.openxmlformats.org';
const WORD_TYPE = 'application/vnd.openxmlformats-officedocument.wordprocessingml';
/**
 * The document body in docx.ts declares the same namespace, since its `w:` tags must belong to the
 * same vocabulary as the styles.
 */
export const WORD_NAMESPACE = `xmlns:w="${SCHEMAS}/wordprocessingml/2006/main"`;

/**
 * Each name serves as the end of a content type, the end of a relationship type and a file name. A
 * name added here also needs its own `word/….xml` entry below, or the package points to a part
 * that isn't there.
 */
const sideParts = ['styles', 'numbering', 'settings'];
/**
 * Word picks a font by the script of each character, so all four slots are set to keep one
 * typeface throughout.
 */
const arial = '<w:rFonts w:ascii="Arial" w:hAnsi="Arial" w:eastAsia="Arial" w:cs="Arial"/>';
/**
 * 22 gives 11 points. The second element sets the same size for complex scripts such as Arabic.
 */
const size = (halfPoints: number) => `<w:sz w:val="${halfPoints}"/><w:szCs w:val="${halfPoints}"/>`;
/**
 * Ranks a style in Word's list, lowest first.
 */
const priority = (value: number) => `<w:uiPriority w:val="${value}"/>`;
/**
 * Keeps a style out of Word's list until a document uses it.
 */
const hidden = (value: number) => `${priority(value)}<w:semiHidden/><w:unhideWhenUsed/>`;

/**
 * The ids count from `rId1`. The document body names none of them, because Word finds these parts
 * by their type.
 */
const relationships = (targets: [type: string, target: string][]) =>
  `<Relationships xmlns="${SCHEMAS}/package/2006/relationships">${targets
    .map(
      ([type, target], at) =>
        `<Relationship Id="rId${at + 1}" Type="${SCHEMAS}/${type}" Target="${target}"/>`,
    )
    .join('')}</Relationships>`;

/**
 * The default of its type applies wherever a paragraph, run, table or list names no style.
 */
const defaultStyle = (type: string, id: string, name: string, rest: string) =>
  `<w:style w:type="${type}" w:default="1" w:styleId="${id}"><w:name w:val="${name}"/>${rest}</w:style>`;

/**
 * `priority` is finished XML here and hides the function of that name, so that Heading2 can add an
 * element right after it. The schema fixes the order of the elements in a style. After a heading,
 * Word goes on in Normal.
 */
const headingStyle = (id: string, name: string, priority: string, paragraph: string, run: string) =>
  `<w:style w:type="paragraph" w:styleId="${id}"><w:name w:val="${name}"/><w:basedOn w:val="Normal"/>
<w:next w:val="Normal"/>${priority}<w:qFormat/>
<w:pPr>${paragraph}</w:pPr><w:rPr><w:b/><w:bCs/>${run}</w:rPr></w:style>`;

/**
 * Level 0 is the top level of Word's outline. For Heading1, 360 and 160 are 18 and 8 points, as in
 * the HTML. `keepNext` holds a heading on the page of the paragraph that follows it.
 */
const outline = (level: number, before: number, after: number) =>
  `<w:keepNext/><w:keepLines/><w:spacing w:before="${before}" w:after="${after}"/><w:outlineLvl w:val="${level}"/>`;

/** The parts of a Word package, in their order. Only these two differ from one document to the next. */
export const docxParts = ({ document, core }: { document: string; core: string }) => ({
  '[Content_Types].xml': `<Types xmlns="${SCHEMAS}/package/2006/content-types">
<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
<Default Extension="xml" ContentType="application/xml"/>
<Override PartName="/docProps/core.xml" ContentType="application/vnd.openxmlformats-package.core-properties+xml"/>
<Override PartName="/word/document.xml" ContentType="${WORD_TYPE}.document.main+xml"/>
${sideParts.map((part) => `<Override PartName="/word/${part}.xml" ContentType="${WORD_TYPE}.${part}+xml"/>`).join('')}
</Types>`,

  '_rels/.rels': relationships([
    ['officeDocument/2006/relationships/officeDocument', 'word/document.xml'],
    ['package/2006/relationships/metadata/core-properties', 'docProps/core.xml'],
  ]),

  'docProps/core.xml': core,

  'word/_rels/document.xml.rels': relationships(
    sideParts.map((part) => [`officeDocument/2006/relationships/${part}`, `${part}.xml`]),
  ),

  'word/document.xml': document,

  'word/styles.xml': `<w:styles ${WORD_NAMESPACE}><w:docDefaults>
<w:rPrDefault><w:rPr>${arial}<w:color w:val="1C1C1C"/>${size(22)}</w:rPr></w:rPrDefault>
<w:pPrDefault><w:pPr><w:spacing w:after="120" w:line="264" w:lineRule="auto"/></w:pPr></w:pPrDefault></w:docDefaults>
${defaultStyle('paragraph', 'Normal', 'Normal', `<w:qFormat/><w:rPr>${arial}${size(22)}</w:rPr>`)}
${defaultStyle('character', 'DefaultParagraphFont', 'Default Paragraph Font', hidden(1))}
${defaultStyle(
  'table',
  'TableNormal',
  'Normal Table',
  `${hidden(99)}<w:tblPr><w:tblInd w:w="0" w:type="dxa"/><w:tblCellMar><w:top w:w="0" w:type="dxa"/>
<w:left w:w="108" w:type="dxa"/><w:bottom w:w="0" w:type="dxa"/><w:right w:w="108" w:type="dxa"/></w:tblCellMar></w:tblPr>`,
)}
${defaultStyle('numbering', 'NoList', 'No List', hidden(99))}
${headingStyle('Title', 'Title', priority(10), '<w:spacing w:after="680"/>', size(44))}
${headingStyle('Heading1', 'heading 1', priority(9), outline(0, 360, 160), size(32))}
${headingStyle('Heading2', 'heading 2', `${priority(9)}<w:unhideWhenUsed/>`, outline(1, 240, 80), `<w:color w:val="555555"/>${size(22)}`)}
<w:style w:type="paragraph" w:styleId="ListParagraph"><w:name w:val="List Paragraph"/><w:basedOn w:val="Normal"/>
<w:uiPriority w:val="34"/><w:qFormat/>
<w:pPr><w:spacing w:after="60"/><w:ind w:left="720"/><w:contextualSpacing/></w:pPr></w:style></w:styles>`,

  'word/numbering.xml': `<w:numbering ${WORD_NAMESPACE}><w:abstractNum w:abstractNumId="0">
<w:multiLevelType w:val="singleLevel"/><w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="bullet"/>
<w:lvlText w:val="•"/><w:lvlJc w:val="left"/><w:pPr><w:ind w:left="720" w:hanging="360"/></w:pPr>
<w:rPr>${arial}</w:rPr></w:lvl></w:abstractNum>
<w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`,

  'word/settings.xml': `<w:settings ${WORD_NAMESPACE}><w:zoom w:percent="100"/><w:defaultTabStop w:val="709"/>
<w:characterSpacingControl w:val="doNotCompress"/><w:compat>
<w:compatSetting w:name="compatibilityMode" w:uri="http://schemas.microsoft.com/office/word" w:val="15"/>
</w:compat></w:settings>`,
});
