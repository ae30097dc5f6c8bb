// Takes out the tool calls that a model wrote into its reply as text, in the notations of several vendors, and wrapper
// tags that it put around its answer.

import { collapseLines, outsideCode } from './code.ts';

/**
 * This piece and the next four carry no flags, because anyOf and blocks take only their source and
 * set flags of their own.
 */
const functionCalls = /<\s*(?:antml:)?function_calls\s*>/;
const invoke = /<\s*(?:antml:)?invoke(?:\s+name=[^<>]*|\s*)>/;
const parameter = /<\s*(?:antml:)?parameter\s+name=[^<>]*>/;
const dsml = /<\/?\s*[|｜]{1,2}\s*DSML/;
const callTokens = /<[|｜]tool[_▁]calls?[_▁](?:begin|end)[|｜]>/;
const strayTags =
  /<\/?\s*[|｜]{1,2}\s*DSML[^<>]*>|<\/?\s*(?:antml:)?(?:invoke|parameter)(?:\s[^<>]*)?>|<\/\s*(?:antml:)?function_calls\s*>|<\/tool_call>/gi;

const anyMarkup = anyOf(
  dsml,
  functionCalls,
  /<\/\s*(?:antml:)?(?:function_calls|invoke)\s*>/,
  invoke,
  parameter,
  /<\/?tool_call>/,
  callTokens,
  /<[|｜]tool▁call/,
);

/** Each from its opening to its closing form, or to the end of the text. */
const callBlocks = [
  /<\s*[|｜]{1,2}\s*DSML\s*[|｜]{0,2}\s*(?:function_)?calls[^<>]*>[\s\S]*?(?:<\/\s*[|｜]{1,2}\s*DSML\s*[|｜]{0,2}\s*(?:function_)?calls[^<>]*>|$)/gi,
  blocks(functionCalls, /<\/\s*(?:antml:)?function_calls\s*>/),
  blocks(/<tool_call>/, /<\/tool_call>/),
  /<[|｜]tool[_▁](calls?)[_▁]begin[|｜]>[\s\S]*?(?:<[|｜]tool[_▁]\1[_▁]end[|｜]>|$)/gi,
  blocks(invoke, /<\/\s*(?:antml:)?invoke\s*>/),
];
/**
 * Like the other blocks this one may run to the end of the text, so whoever uses it has to check
 * whether the closing tag was really there.
 */
const parameterBlocks = blocks(parameter, /<\/\s*(?:antml:)?parameter\s*>/);

export function stripLeakedToolMarkup(text = ''): string {
  if (!anyMarkup.test(text)) return text;
  return outsideCode(text, (open) => {
    // The markup may stand only inside code, so each part is tested again. A part without any goes
    // back as it is, neither collapsed nor trimmed.
    if (!anyMarkup.test(open)) return open;
    const cut = callBlocks.reduce((rest, block) => rest.replace(block, ''), open);
    // An unclosed parameter is put back, for everything after it may be the answer itself: only
    // its opening tag then goes, with the stray tags. callTokens needs the g flag here, or only
    // the first token would disappear.
    return collapseLines(
      cut
        .replace(parameterBlocks, (block) => (/parameter\s*>$/i.test(block) ? '' : block))
        .replace(strayTags, '')
        .replace(new RegExp(callTokens, 'gi'), ''),
    ).trim();
  });
}

function anyOf(...patterns: readonly RegExp[]): RegExp {
  return new RegExp(patterns.map(({ source }) => source).join('|'), 'i');
}

/**
 * The opening must have no alternation at its top level, or the rest would bind to its last branch
 * alone. With tool_call tags, "a", a closed block, "c" and an unclosed block leave "ac".
 */
function blocks(opening: RegExp, closing: RegExp): RegExp {
  return new RegExp(`${opening.source}[\\s\\S]*?(?:${closing.source}|$)`, 'gi');
}

/** Upper-case names that are no wrapper but HTML. */
const HTML_UPPER_NAMES = new Set(
  'A ABBR B BR BODY BUTTON CODE DIV DL DT DD EM FORM H1 H2 H3 H4 H5 H6 HEAD HR HTML I IMG INPUT LABEL LI LINK META OL OPTION P PRE SCRIPT SELECT SPAN STRONG STYLE SUB SUP SVG TABLE TBODY TD TH THEAD TITLE TR U UL'.split(
    ' ',
  ),
);
const upperTag = /<\/?([A-Z][A-Z0-9_]{1,31})>/g;
const onlyUpperTags = /^[ \t]*(?:<\/?[A-Z][A-Z0-9_]{1,31}>[ \t]*)+$/;
const wrapperTags = /<\/?(?:TEXT|RESPONSE|OUTPUT|ANSWER|REPLY|FINAL_ANSWER)>/g;

export function stripStrayWrapperTags(text = ''): string {
  // Unlike test, search pays no heed to the lastIndex of a global pattern, so no call affects the
  // next.
  if (text.search(upperTag) < 0) return text;
  return outsideCode(text, (open) => {
    const kept = open.split('\n').flatMap((line) => {
      // One HTML name is enough to keep the whole line: PLAN tags alone on a line go, PLAN beside
      // TABLE stays.
      const isWrapper =
        onlyUpperTags.test(line) && ![...line.matchAll(upperTag)].some(([, name = '']) => HTML_UPPER_NAMES.has(name));
      if (isWrapper) return [];
      // Beside other text only the few known wrapper names go: Yes between ANSWER tags becomes
      // Yes, while Yes between PLAN tags stays as written.
      const cleaned = line.replace(wrapperTags, '');
      return [cleaned === line ? line : cleaned.trimEnd()];
    });
    const cleaned = kept.join('\n');
    return cleaned === open ? open : collapseLines(cleaned).trim();
  });
}
