// Leads an employee away from a tool that keeps failing: first to another one, then to a simpler way.

import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import { missingFromToolCall } from '../../set-up/requirements/missing.ts';
import { DEGRADE_ALT_TOOL_AT, DEGRADE_SIMPLIFY_AT } from './limits.ts';
import { reminders } from './reminders.ts';

/**
 * Counts failed calls by tool name and returns a steer when a count reaches one of two thresholds.
 * The counts live as long as the DegradeChain object, and successes don't reset them, so they are
 * totals rather than streaks.
 */
const ERROR_BRIEF_CHARS = 200;
const FETCHES = new Set(['web_extract', 'web_fetch', 'webfetch', 'fetch_url', 'http_get']);
const SEARCHES = new Set(['web_search', 'websearch', 'search_web', 'internet_search']);

export class DegradeChain {
  readonly #failures = new Map<string, number>();

  onResult(
    toolName: string,
    isError: boolean,
    output: string,
  ): { readonly steer: string; readonly stage: 'alt' | 'simplify' } | undefined {
    if (!isError || !toolName) return undefined;
    // What has to be set up is asked for elsewhere.
    if (missingFromToolCall({ toolName, isError, output, status: 'error' }).length > 0) return undefined;
    // Failures that point to something missing have returned already and don't count.
    const count = (this.#failures.get(toolName) ?? 0) + 1;
    this.#failures.set(toolName, count);
    const failed = { tool: toolName, error: headOf(output.replaceAll(/\s+/g, ' ').trim(), ERROR_BRIEF_CHARS) };
    if (count === DEGRADE_ALT_TOOL_AT) {
      return { stage: 'alt', steer: reminders.anotherTool({ ...failed, alternative: alternativeFor(toolName) }) };
    }
    // Compared for equality, so each stage is given once per tool; later failures are counted
    // silently.
    return count === DEGRADE_SIMPLIFY_AT ? { stage: 'simplify', steer: reminders.simplerWay(failed) } : undefined;
  }

  /** Of several, the one that failed first. */
  mostFailed(): string | undefined {
    // With no failures this is 0 and find matches nothing. A Map keeps a key's first position when
    // its count is updated, which settles ties.
    const most = Math.max(0, ...this.#failures.values());
    return [...this.#failures].find(([, count]) => count === most)?.[0];
  }
}

function alternativeFor(toolName: string): string {
  // Lower case lets 'WebFetch' match 'webfetch'. Exact names are tried before prefixes.
  const name = toolName.toLowerCase();
  if (FETCHES.has(name)) return 'browser_navigate + browser_snapshot';
  if (SEARCHES.has(name)) return t('用浏览器打开搜索网页');
  if (name.startsWith('browser_')) return 'web_extract';
  if (name.startsWith('image_generate')) return t('另一个图片服务');
  if (name.startsWith('mcp_')) return t('不用这个连接器，从网上找');
  return t('另一个工具，或已有的资料');
}
