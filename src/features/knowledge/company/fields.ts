// What is known of a company, field by field, and by which names papers and forms call each.

import { i18nKey, t } from '../../../base/texts/translate.ts';

/**
 * One entry of FIELDS. Its names serve two readers: labeledPairs looks for them in the text of
 * papers, and resolveFieldKey compares them with the labels of forms. A name added here therefore
 * changes both.
 */
export interface CompanyField {
  /**
   * Must be unique. The model is given this key in the prompt and has to send it back, and
   * labels.ts writes some keys out by hand. As the type is a plain string, the compiler finds no
   * place that a renaming forgot.
   */
  readonly key: string;
  /**
   * A "long" field may take its value from the paragraph below its heading, and a model's value
   * for it may be reworded if the evidence is in the paper. An "image" has no value in a text:
   * labeledPairs, the prompt and the reader of the reply all leave it out.
   */
  readonly kind: 'short' | 'long' | 'image';
  /** The longest value that is read from a paper. */
  readonly longest: number;
  /** In Chinese; `fieldLabel` gives the translation. */
  readonly label: string;
  /** In lower case. They also count as part of a longer label. */
  readonly synonyms: readonly string[];
  /** Names the field only if nothing else stands there: "名称" does, "产品名称" is something else. */
  readonly aloneOnly: readonly string[];
}

/** Names stand with commas between them. One with "number" is also written with "no". */
const names = (written: string): readonly string[] =>
  written
    .split(',')
    .map((name) => name.trim())
    .filter(Boolean)
    .flatMap((name) => (/\bnumber$/.test(name) ? [name, name.replace(/number$/, 'no')] : name));

/**
 * Builds an entry from comma lists; line breaks inside a list do no harm, as every name is
 * trimmed. "tel number" also gives "tel no", which is how the label "Tel. No." is recognised: both
 * become "telno" once normalised. Without options a field is short and holds up to 200 characters.
 */
const field = (
  key: string,
  label: string,
  synonyms: string,
  aloneOnly = '',
  { kind = 'short', longest = 200 }: Partial<Pick<CompanyField, 'kind' | 'longest'>> = {},
): CompanyField => ({ key, kind, longest, label, synonyms: names(synonyms), aloneOnly: names(aloneOnly) });

/**
 * The order counts. The prompt lists the fields in it, and among names of equal length the earlier
 * field comes first, because sorting keeps their order. Put a general word among the names that
 * stand alone, or it will also claim longer labels that merely contain it.
 */
export const FIELDS: readonly CompanyField[] = [
  field(
    'company_name',
    i18nKey('公司名称'),
    `公司名称,公司全称,公司中文名称,企业名称,企业全称,单位名称,机构名称,纳税人名称,账户名称,帐户名称,开户名称,收款单位,发票抬头,
    company name,name of company,name of the company,legal name,registered name,business name,entity name,beneficiary name,account name,
    nama syarikat,nama perniagaan,nama akaun,nama pemegang akaun,
    اسم الشركة,الاسم التجاري,اسم المنشأة,اسم الحساب,اسم صاحب الحساب,اسم المستفيد,
    tên công ty,tên doanh nghiệp,tên đơn vị,chủ tài khoản`,
    '名称,全称,户名,抬头,beneficiary,account holder,المستفيد',
  ),
  field(
    'company_short_name',
    i18nKey('公司简称'),
    `公司简称,企业简称,中文简称,company short name,short name,nama ringkas,الاسم المختصر,tên viết tắt`,
    '简称',
  ),
  field(
    'english_name',
    i18nKey('英文名称'),
    `英文名称,公司英文名称,企业英文名称,公司英文名,英文全称,外文名称,english name,company name in english,name in english,
    nama dalam bahasa inggeris,الاسم بالإنجليزية,اسم الشركة بالإنجليزية,tên tiếng anh`,
    '英文名',
  ),
  field(
    'brand',
    i18nKey('品牌'),
    '品牌,品牌名称,公司品牌,注册商标,brand name,trademark,trade mark,jenama,العلامة التجارية,thương hiệu',
    '商标,brand',
  ),
  field(
    'uscc',
    i18nKey('统一社会信用代码 / 税号'),
    `统一社会信用代码,社会信用代码,信用代码,统一代码,税号,纳税人识别号,纳税识别号,税务登记号,税务登记证号,营业执照号,营业执照注册号,
    unified social credit code,social credit code,uscc,tax id,tax number,tax identification number,taxpayer identification number,
    tax registration number,vat number,vat registration number,
    nombor cukai,no cukai,nombor pengenalan cukai,الرقم الضريبي,رقم التسجيل الضريبي,mã số thuế`,
    'trn,tin,mst',
  ),
  field(
    'legal_rep',
    i18nKey('法定代表人'),
    `法定代表人,法人代表,法人,法定代表人姓名,legal representative,wakil sah,الممثل القانوني,
    người đại diện theo pháp luật,người đại diện pháp luật`,
  ),
  field(
    'reg_capital',
    i18nKey('注册资本'),
    `注册资本,注册资金,注册资本金,registered capital,share capital,authorised capital,authorized capital,modal berdaftar,
    رأس المال,vốn điều lệ`,
  ),
  field(
    'established',
    i18nKey('成立日期'),
    `成立日期,成立时间,设立日期,创立时间,创办时间,成立年份,date of establishment,establishment date,date of incorporation,
    incorporation date,year founded,year established,tarikh penubuhan,tarikh ditubuhkan,تاريخ التأسيس,ngày thành lập`,
    'founded,established,注册日期',
  ),
  field(
    'address',
    i18nKey('地址'),
    `地址,公司地址,注册地址,办公地址,单位地址,企业地址,联系地址,通讯地址,通信地址,经营地址,总部地址,住所,经营场所,营业场所,
    主要经营场所,address,company address,registered address,registered office,office address,business address,mailing address,
    alamat,alamat syarikat,alamat berdaftar,alamat perniagaan,العنوان,عنوان الشركة,địa chỉ,địa chỉ trụ sở,trụ sở chính`,
    'head office,عنوان',
  ),
  field(
    'postcode',
    i18nKey('邮编'),
    '邮编,邮政编码,postcode,post code,postal code,zip code,poskod,الرمز البريدي,mã bưu điện,mã bưu chính',
    'zip',
  ),
  field(
    'contact',
    i18nKey('联系人'),
    `联系人,联络人,联系人姓名,业务联系人,对接人,contact person,contact name,orang untuk dihubungi,pegawai untuk dihubungi,
    الشخص المسؤول,مسؤول الاتصال,người liên hệ`,
    'contact,attn,attention',
  ),
  field(
    'phone',
    i18nKey('联系电话'),
    `联系电话,电话,电话号码,公司电话,固定电话,办公电话,联系人电话,联系人手机,手机,手机号,手机号码,移动电话,座机,联系方式,服务热线,
    客服电话,客服热线,phone,phone number,telephone,telephone number,tel number,contact number,mobile number,mobile phone,hotline,
    telefon,nombor telefon,no telefon,no tel,الهاتف,رقم الهاتف,هاتف,الجوال,رقم الجوال,điện thoại,số điện thoại`,
    'tel,mobile,mob,ph,热线,جوال,đt',
  ),
  field(
    'fax',
    i18nKey('传真'),
    '传真,传真号,传真号码,公司传真,fax number,facsimile,faks,nombor faks,الفاكس,فاكس,رقم الفاكس,số fax',
    'fax',
  ),
  field(
    'email',
    i18nKey('邮箱'),
    `邮箱,电子邮箱,电子邮件,邮箱地址,电子邮箱地址,电子邮件地址,邮件地址,公司邮箱,联系邮箱,联系人邮箱,
    email,e-mail,email address,e-mail address,emel,e-mel,alamat emel,alamat e-mel,
    البريد الإلكتروني,البريد الالكتروني,بريد إلكتروني,địa chỉ email,thư điện tử`,
    'mail',
  ),
  field(
    'website',
    i18nKey('网址'),
    `网址,官网,网站,公司网址,公司网站,公司官网,官方网站,网站地址,官网地址,website,website address,web address,web site,homepage,
    laman web,alamat laman web,laman sesawang,الموقع الإلكتروني,الموقع الالكتروني,trang web`,
    'web,url,主页',
  ),
  field(
    'bank_name',
    i18nKey('开户行'),
    `开户行,开户银行,开户行名称,开户银行名称,开户支行,购方开户银行,销方开户银行,银行名称,收款银行,收款行,bank name,name of bank,beneficiary bank,receiving bank,
    nama bank,اسم البنك,اسم المصرف,tên ngân hàng`,
    '银行,bank,البنك,ngân hàng,mở tại ngân hàng',
  ),
  field(
    'bank_account',
    i18nKey('银行账号'),
    `银行账号,银行帐号,银行账户,银行帐户,对公账号,对公账户,公司账号,公司账户,收款账号,收款账户,开户账号,开户帐号,基本户账号,
    bank account,bank account number,account number,a/c number,iban number,nombor akaun,nombor akaun bank,no akaun,
    رقم الحساب,رقم الحساب البنكي,رقم الآيبان,số tài khoản`,
    '账号,帐号,账户,iban,الآيبان,آيبان,stk',
  ),
  field(
    'business_scope',
    i18nKey('经营范围'),
    `经营范围,业务范围,营业范围,business scope,scope of business,skop perniagaan,نطاق الأعمال,النشاط التجاري,
    ngành nghề kinh doanh,phạm vi kinh doanh`,
    '',
    { kind: 'long', longest: 1200 },
  ),
  field(
    'main_business',
    i18nKey('主营业务'),
    `主营业务,主营产品,主要业务,主要产品,核心业务,main business,core business,principal activities,main products,
    perniagaan utama,aktiviti utama,النشاط الرئيسي,lĩnh vực kinh doanh chính`,
    '主营',
    { kind: 'long', longest: 800 },
  ),
  field(
    'intro',
    i18nKey('公司简介'),
    `公司简介,企业简介,单位简介,公司介绍,企业介绍,公司概况,企业概况,关于我们,company profile,company introduction,company overview,
    about us,about the company,profil syarikat,tentang kami,نبذة عن الشركة,من نحن,giới thiệu công ty,về chúng tôi`,
    '简介',
    { kind: 'long', longest: 1200 },
  ),
  field(
    'slogan',
    i18nKey('品牌口号'),
    '品牌口号,公司口号,企业口号,口号,广告语,宣传语,slogan,tagline,cogan kata,khẩu hiệu',
    'moto',
  ),
  field(
    'industry',
    i18nKey('所属行业'),
    `所属行业,行业,所在行业,行业类别,行业分类,行业类型,industry,industry type,industri,مجال العمل,lĩnh vực hoạt động`,
    'sector,sektor,القطاع,ngành nghề',
  ),
  field(
    'logo',
    i18nKey('Logo'),
    'logo,公司logo,企业logo,公司标志,企业标志,徽标,company logo,logo syarikat,شعار الشركة,logo công ty',
    '标志,الشعار',
    { kind: 'image' },
  ),
];

/**
 * A map and not a plain object, since keys also come from a model's reply: a word such as
 * "constructor" must find nothing.
 */
const BY_KEY: ReadonlyMap<string, CompanyField> = new Map(FIELDS.map((known) => [known.key, known]));

/**
 * Gives undefined for a key that is not in FIELDS, "memo" among them; callers have to allow for
 * that.
 */
export const fieldDef = (key: string): CompanyField | undefined => BY_KEY.get(key);

/** What people call the field; any other key stays as it is. */
export function fieldLabel(key: string): string {
  const known = fieldDef(key);
  // Translated at the time of the call, because FIELDS is built once when the module loads and
  // keeps the Chinese label.
  return known ? t(known.label) : key;
}

/** Letters and digits only: blanks, colons and stars tell no labels apart. */
export const normLabel = (label: string): string =>
  label
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '');

/** Each name with its field's key, longer names first. */
const longestFirst = (
  namesOf: (field: CompanyField) => readonly string[],
): readonly (readonly [name: string, key: string])[] =>
  FIELDS.flatMap((known) => namesOf(known).map((name) => [name, known.key] as const)).sort(
    ([one], [other]) => other.length - one.length,
  );

/** All names under which papers give a value. */
export const labelSynonyms = (): readonly (readonly [name: string, key: string])[] =>
  longestFirst(({ synonyms, aloneOnly }) => [...synonyms, ...aloneOnly]);

/**
 * For labels that are a name and nothing more, so names that only stand alone are included.
 * Several names can become the same once normalised, as "e-mail" and "email" do. A later entry of
 * a map replaces an earlier one; the list is reversed so that the longer name, or the earlier
 * field at equal length, has the last word.
 */
const WHOLE: ReadonlyMap<string, string> = new Map(
  labelSynonyms()
    .map(([name, key]) => [normLabel(name), key] as const)
    .reverse(),
);
/**
 * For names inside a longer label. Names that only stand alone are missing here, which is why
 * "产品名称" is not taken for a company's name. They are normalised before sorting, so that the length
 * compared is the one that is matched.
 */
const SYN_INDEX = longestFirst(({ synonyms }) => synonyms.map(normLabel));
/** Shorter Latin names are part of too many words: "hotel" is no telephone. */
const isPartOfLabels = (name: string): boolean => name.length >= (/^[a-z\d]+$/.test(name) ? 5 : 2);

/** The field that a form's label asks for, such as "address" for "公司注册地址（必填）". */
export function resolveFieldKey(label: string): string | undefined {
  // Comes before normalising, which would turn "legal_rep" into "legalrep", a name that no field
  // has. The key must be written exactly, in lower case.
  if (BY_KEY.has(label)) return label;
  const asked = normLabel(label);
  if (asked === '') return undefined;
  // Filtering keeps the longer names first, so each search below finds the longest name that fits.
  const parts = SYN_INDEX.filter(([name]) => isPartOfLabels(name) && asked.includes(name));
  // A name at either end beats a longer one in the middle: "公司开户银行地址" holds "开户银行", but it ends
  // with "地址" and asks for an address.
  const atAnEnd = parts.find(([name]) => asked.endsWith(name) || asked.startsWith(name));
  // The whole label decides first, then a name at an end, then one in the middle. There it needs
  // three characters, as two may meet by chance: "本行业务" contains "行业" and yet gives undefined. In
  // "公司注册地址（必填）" neither end fits, and "注册地址" in the middle leads to "address".
  return WHOLE.get(asked) ?? (atAnEnd ?? parts.find(([name]) => name.length >= 3))?.[1];
}
