// Conditions: the small expressions by which branches choose and loops end, such as `total > 1000 && note.includes("rush")`.
// They come from models and imported files, so only what stands in the tables below may be evaluated. Variables are found
// by their look, so that half-written conditions have them too.

import { type Expression, type PrivateIdentifier, parseExpressionAt, type SpreadElement, type Super } from 'acorn';
import { isVariableName, type NodeType, type WorkflowNode } from './definition.ts';

/** More is no condition that a person could check. */
const MAX_CHARS = 2000;

const names = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/));

const COND_LITERALS = names('true false null undefined NaN Infinity');
const COND_GLOBAL_FNS = names('String Number Boolean parseInt parseFloat isNaN isFinite');
const COND_METHODS = names(`includes startsWith endsWith toLowerCase toUpperCase trim indexOf test match split slice
  substring substr replace replaceAll search charAt at join lastIndexOf concat trimStart trimEnd padStart padEnd toFixed`);
const COND_BANNED_PROPS = names('constructor prototype __proto__ call apply bind caller callee arguments');
const COND_OPS = names('=== !== == != <= >= && || ?? < > ! + - * %');
const COND_STATIC_MEMBERS: ReadonlyMap<string, ReadonlySet<string>> = new Map([
  ['Math', names('abs ceil floor round trunc sign min max')],
  ['Number', names('isFinite isInteger isNaN parseFloat parseInt')],
  ['Array', names('isArray')],
  ['Object', names('keys')],
]);
const COND_FORBIDDEN_NAMES = names(`break case catch class const continue debugger default delete do else export extends
  finally for function if import in instanceof new return super switch this throw try typeof var void while with yield let
  static enum await async of arguments eval globalThis global window self top parent frames document process require module
  exports Function Reflect Proxy Symbol Date RegExp Promise Buffer Error Intl WebAssembly Atomics SharedArrayBuffer Iterator
  fetch XMLHttpRequest setTimeout setInterval setImmediate queueMicrotask constructor prototype __proto__ escape unescape
  decodeURI decodeURIComponent encodeURI encodeURIComponent`);

const CONDITION_NON_VARIABLES: ReadonlySet<string> = new Set([
  ...[COND_LITERALS, COND_GLOBAL_FNS, COND_STATIC_MEMBERS.keys(), COND_FORBIDDEN_NAMES].flatMap((one) => [...one]),
]);

/** What a loop gives its own condition in each round. */
const LOOP_LOCALS: ReadonlySet<string> = names('result iteration');

const CONDITION_FIELDS: Partial<Record<NodeType, 'condition' | 'exitCondition'>> = {
  branch: 'condition',
  loop: 'exitCondition',
};

/** The field of `config` that holds the step's condition. */
export const conditionField = ({ type }: Pick<WorkflowNode, 'type'>) => CONDITION_FIELDS[type];

/** Quoted text, a regular expression or a name, in this order. */
const token =
  /(["'])(?:\\.|(?!\1)[^\\])*\1|(?<=(?:^|[(,=!&|?:])\s*)\/(?:\\.|[^/\\\n])+\/[a-z]*|(?<![\w$])(?<!\.\s*)[A-Za-z_]\w*/gs;

const isVariable = (found: string, isLoop: boolean): boolean =>
  isVariableName(found) && !CONDITION_NON_VARIABLES.has(found) && !(isLoop && LOOP_LOCALS.has(found));

/** The run's variables that the step's condition reads. */
export function conditionVariables(node: WorkflowNode): string[] {
  const field = conditionField(node);
  return variablesIn(field && node.config?.[field], node.type === 'loop');
}

/** The variables that a condition reads. */
export function variablesIn(condition: unknown, isLoop = false): string[] {
  if (typeof condition !== 'string' || condition.length > MAX_CHARS) return [];
  const found = [...condition.matchAll(token)].map(([text]) => text);
  return [...new Set(found.filter((text) => isVariable(text, isLoop)))];
}

/** The condition of a step with other names for its variables. Text in quotes stays. */
export function renameConditionVariables(
  condition: string,
  isLoop: boolean,
  renamed: (name: string) => string | undefined,
): string {
  if (condition.length > MAX_CHARS) return condition;
  return condition.replace(token, (found) => (isVariable(found, isLoop) && renamed(found)) || found);
}

/** Whether the condition may be evaluated, where `isKnown` tells the names that will have a value. */
export function acceptsCondition(condition: string, isKnown: (name: string) => boolean = () => true): boolean {
  if (condition.length > MAX_CHARS) return false;
  let hasComment = false;
  const onComment = () => {
    hasComment = true;
  };
  try {
    const expression = parseExpressionAt(condition, 0, { ecmaVersion: 2022, preserveParens: true, onComment });
    const isWhole = condition.slice(expression.end).trim() === '';
    return isWhole && !hasComment && isHarmless(expression, isKnown);
  } catch {
    // It can't be read, or is nested too deeply.
    return false;
  }
}

type Part = Expression | PrivateIdentifier | SpreadElement | Super;

function isHarmless(part: Part, isKnown: (name: string) => boolean): boolean {
  const areHarmless = (...parts: readonly Part[]) => parts.every((one) => isHarmless(one, isKnown));
  switch (part.type) {
    case 'Literal':
      return true;
    case 'Identifier':
      return COND_LITERALS.has(part.name) || (isVariable(part.name, false) && isKnown(part.name));
    case 'ParenthesizedExpression':
    case 'ChainExpression':
      return areHarmless(part.expression);
    case 'UnaryExpression':
      return COND_OPS.has(part.operator) && areHarmless(part.argument);
    case 'BinaryExpression':
    case 'LogicalExpression':
      return COND_OPS.has(part.operator) && areHarmless(part.left, part.right);
    case 'ConditionalExpression':
      return areHarmless(part.test, part.consequent, part.alternate);
    case 'MemberExpression': {
      const property = propertyOf(part);
      return property !== undefined && !COND_BANNED_PROPS.has(property) && areHarmless(part.object);
    }
    case 'CallExpression':
      return mayCall(part.callee, isKnown) && areHarmless(...part.arguments);
    default:
      return false;
  }
}

const propertyOf = (part: Part): string | undefined =>
  part.type === 'MemberExpression' && !part.computed && part.property.type === 'Identifier'
    ? part.property.name
    : undefined;

function mayCall(callee: Part, isKnown: (name: string) => boolean): boolean {
  if (callee.type === 'Identifier') return COND_GLOBAL_FNS.has(callee.name);
  if (callee.type !== 'MemberExpression') return false;
  const property = propertyOf(callee) ?? '';
  const { object } = callee;
  const ofGlobal = object.type === 'Identifier' ? COND_STATIC_MEMBERS.get(object.name) : undefined;
  return ofGlobal ? ofGlobal.has(property) : COND_METHODS.has(property) && isHarmless(object, isKnown);
}
