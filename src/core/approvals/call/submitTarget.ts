// Finds the text that shows that a browser action submits something: a form, an order, a post.

import { type Loose, record, text } from '../../../base/loose.ts';
import { BROWSER_ACT_TOOLS } from '../toolNames.ts';

const MAX_TARGET_CHARACTERS = 512;
const MAX_SCRIPT_EXCERPT = 120;

/**
 * The order decides which value is reported: with the text "Save" and the label "Send", "Save"
 * holds no submit word, so "Send" is the result.
 */
const CLICK_TARGET_KEYS = ['text', 'label', 'name', 'element', 'target', 'selector', 'description', 'ref'];
/** What is typed is no target, except for the key that sends it. */
const TYPE_TARGET_KEYS = ['element', 'label', 'target', 'selector', 'description', 'key'];
const SCRIPT_KEYS = ['function', 'code', 'script', 'expression'];

/**
 * The Chinese words stand outside the group between the \b marks, because \b knows only ASCII word
 * characters and finds no boundary between two Chinese ones. The English words must stand whole:
 * "Send now" matches, "sender" doesn't.
 */
const SUBMIT_WORDS =
  /提交|发送|发布|支付|付款|下单|购买|转账|确认订单|立即|删除|\b(?:submit|send|publish|post|pay|purchase|buy|order|checkout|confirm|delete|transfer|sign\s?up|enter)\b/i;
const SCRIPT_SUBMIT = /\.(?:submit|requestSubmit|click|dispatchEvent)\s*\(|\bfetch\s*\(|XMLHttpRequest|sendBeacon/;
const CONNECTOR_BROWSER_SCRIPT = /(?:evaluate|run_code|execute_script|exec_js|javascript)/;
/**
 * A verb counts only between underscores or at an end of the name, so "page_click" matches and
 * "prototype" doesn't.
 */
const CONNECTOR_BROWSER_ACT =
  /(?:^|_)(?:click|type|fill|fill_form|press|press_key|select|select_option|tap|submit|drag)(?:_|$)/;

function targetIn(input: Loose, keys: readonly string[]): string | undefined {
  // A value that is too long is passed over, not cut, and the search goes on with the next key.
  const isTarget = (value: string) => value.length <= MAX_TARGET_CHARACTERS && SUBMIT_WORDS.test(value);
  // The flag counts only as the boolean true, and only when no key gave a telling text.
  return keys.map((key) => text(input[key])).find(isTarget) ?? (input.submit === true ? 'submit' : undefined);
}

export function browserSubmitTarget(name: string, input: unknown): string | undefined {
  if (!BROWSER_ACT_TOOLS.has(name)) return undefined;
  return targetIn(record(input), name === 'browser_type' ? TYPE_TARGET_KEYS : CLICK_TARGET_KEYS);
}

/** For connectors that drive a browser. */
export function connectorSubmitTarget(rawTool: string, input: unknown): string | undefined {
  const tool = rawTool.toLowerCase();
  const given = record(input);
  // Scripts come first, so a tool whose name matches both patterns is judged by its code alone.
  if (CONNECTOR_BROWSER_SCRIPT.test(tool)) {
    const scripts = SCRIPT_KEYS.map((key) => text(given[key]));
    // The whole script is tested; only what is returned is cut.
    return scripts.find((code) => SCRIPT_SUBMIT.test(code) || SUBMIT_WORDS.test(code))?.slice(0, MAX_SCRIPT_EXCERPT);
  }
  if (!CONNECTOR_BROWSER_ACT.test(tool)) return undefined;
  return targetIn(given, tool.includes('type') ? TYPE_TARGET_KEYS : CLICK_TARGET_KEYS);
}
