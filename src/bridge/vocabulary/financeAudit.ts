// The finance audit desk: the words that its pages, its engines and its workflow tools share.

export const FAU_LOCALES = ['zh-CN', 'en-US', 'ar'] as const;
export const FAU_GROUPS = ['platform', 'accounting', 'audit', 'tax', 'fpa', 'treasury', 'capital'] as const;
export const FAU_SIGN_LEVELS = ['prepare', 'review', 'approve'] as const;
export const FAU_STEP_KEYS = ['setup', 'upload', 'validate', 'analyze', 'draft', 'signoff', 'archive'] as const;
/**
 * Full ids with their prefix; neither is among the FAU_ACTIONS that pages call.
 */
export const FAU_WORKFLOW_TOOLS = ['finance-audit:run-engine', 'finance-audit:import-run'] as const;
/**
 * Four classes are one-sided: first the side that has the entry, then its direction, then the side
 * that lacks it. A payment in the books that the bank doesn't show is book_out_bank_not.
 */
export const FAU_BANK_CLASSES = [
  'matched',
  'book_out_bank_not',
  'book_in_bank_not',
  'bank_out_book_not',
  'bank_in_book_not',
  'amount_diff',
  'unmatched',
] as const;
export const FAU_GLSUB_CLASSES = ['matched', 'amount', 'quantity', 'timing', 'gl_only', 'sub_only'] as const;
/**
 * The ranges meet without gap or overlap: day 30 belongs to d1_30, day 31 to d31_60, day 365 to
 * d181_365 and day 366 to over365.
 */
export const FAU_AGING_BUCKETS = ['current', 'd1_30', 'd31_60', 'd61_90', 'd91_180', 'd181_365', 'over365'] as const;
/**
 * The values review and reject are also in FAU_CLAIM_VERDICTS, so a value alone doesn't tell which
 * list it came from.
 */
export const FAU_MATCH_GRADES = ['match', 'within_tol', 'review', 'reject'] as const;
/**
 * Sorted as text, the values keep the order of the list.
 */
export const FAU_PAY_PRIORITIES = ['P0', 'P1', 'P2', 'P3', 'P4'] as const;
export const FAU_CLAIM_VERDICTS = ['pass', 'review', 'reject', 'escalate'] as const;
export const FAU_IC_PAIRS = ['arap', 'sales', 'loan', 'interest', 'other'] as const;
export const FAU_IMPACT_LEVELS = ['high', 'medium', 'low'] as const;
export const FAU_CONTROL_FREQUENCIES = ['annual', 'quarterly', 'monthly', 'weekly', 'daily', 'multiple'] as const;
export const FAU_DEFICIENCY_GRADES = ['material_weakness', 'significant', 'deficiency', 'improvement'] as const;
export const FAU_COMPENSATING = ['effective', 'partial', 'none'] as const;
/**
 * Hyphens and capitals are part of the values: escalate-EDD isn't the escalate of
 * FAU_CLAIM_VERDICTS.
 */
export const FAU_KYC_DISPOSITIONS = ['clear', 'request-docs', 'escalate-EDD', 'decline-recommend'] as const;
export const FAU_TAX_INPUT_KINDS = [
  'vat_lines',
  'iit_rows',
  'wht_payments',
  'temp_diffs',
  'disclosure_events',
  'rp_transactions',
  'tp_comparables',
] as const;
/**
 * The prefix gives the side of the zakat base, add or deduct; none has neither, so code that
 * splits at the underscore must expect it.
 */
export const FAU_ZAKAT_CATEGORIES = [
  'add_equity',
  'add_provision',
  'add_liability',
  'deduct_fixed',
  'deduct_investment',
  'deduct_intangible',
  'deduct_other',
  'none',
] as const;
export const FAU_DISCLOSURE_LEVELS = ['shareholder', 'disclose', 'notes', 'none'] as const;
export const FAU_CASH_SCENARIOS = ['optimistic', 'base', 'pessimistic'] as const;
export const FAU_FX_CERTAINTIES = ['firm', 'highly_probable', 'possible'] as const;
/**
 * Not interchangeable with FAU_AGING_BUCKETS: only current is in both, and a key here names one
 * bound, d60 where the other has d31_60.
 */
export const FAU_ECL_BUCKETS = ['current', 'd30', 'd60', 'd90', 'd180', 'd365', 'd365plus'] as const;

/** What the desk's pages can ask of the main process, all through one channel. */
export const FAU_ACTIONS = [
  'home.get',
  'catalog.get',
  'region.profiles',
  'thresholds.get',
  'company.list',
  'company.get',
  'company.switch',
  'company.save',
  'company.remove',
  'company.mapAccounts',
  'project.list',
  'project.create',
  'project.switch',
  'project.status',
  'project.archive',
  'data.pick',
  'data.inspect',
  'data.import',
  'data.list',
  'data.remove',
  'data.importFromFinanceAgent',
  'data.financeAgentLedgers',
  'run.create',
  'run.start',
  'run.get',
  'run.list',
  'run.cancel',
  'run.retry',
  'run.setInputs',
  'artifact.open',
  'artifact.reveal',
  'artifact.preview',
  'signoff.queue',
  'signoff.submit',
  'signoff.decide',
  'signoff.history',
  'signoff.verify',
  'handoff.send',
  'handoff.list',
  'todo.list',
  'settings.patch',
  'models.list',
  'sample.open',
  'sample.remove',
] as const;
