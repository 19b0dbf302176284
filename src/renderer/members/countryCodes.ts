import type { Language } from "@/common/contract/shellModules";

type CountryCode = {
  /** Of two letters. Two names can stand for one region. */
  readonly region: string;
  /** In simplified Chinese. */
  readonly name: string;
  /** What is dialled before the number, without "+". Several regions can share one. */
  readonly key: string;
  /** How many digits the region's numbers have. */
  readonly rules: readonly number[];
  /** The letter with which the name begins in pinyin. */
  readonly sort: string;
  /** As menus show it. */
  readonly value: string;
};

export const chinaCode = "86";

/** Region, calling code, lengths, and a name where ours differs from the system's. */
const table = `
A: OM 968 9, AZ 994 9, AC 247 4, EG 20 8, ET 251 7, AW 297 7, EE 372 7/8, AD 376 6, AO 244 6, AI 1264 7, AG 1268 7,
  AE 971 11, AT 43 8, AR 54 7, AU 61 10, AF 93 6, DZ 213 6, IE 353 9, AL 355 7
B: PG 675 7, BM 1441 7, BG 359 7, BJ 229 8, BE 32 8, BY 375 9, PR 1 10, PL 48 10, BO 591 7, BZ 501 7, BW 267 7,
  BR 55 8, MP 1670 9, PA 507 7, BF 226 6, BH 973 8, BI 257 8, PK 92 11, PY 595 9, BB 1246 7, PE 51 9, IS 354 7,
  BA 387 9, BS 1242 7, BT 975 5
C: KP 850 9, GQ 240 9
D: DO 1809 9, TL 670 9, DK 45 8, DE 49 11, AS 1684 7 东萨摩亚(美), DM 1767 7, TG 228 7
E: ER 291 9, EC 593 7, RU 7 10
F: FR 33 10, FK 500 9, VA 39 9, PF 689 6, FO 298 9, CV 238 9, FI 358 7, FJ 679 7, PH 63 11, GF 594 10
G: GY 592 12, GL 299 9, GU 1671 7, CU 53 7, GD 1473 7, CR 506 8, CO 57 10, CG 242 7, GM 220 7, GE 995 8, CD 243 8
H: ME 382 9 黑山共和国, CW 599 9 荷属安的列斯, KR 82 11, HN 504 7, HT 509 8, NL 31 9, KZ 7 10
J: DJ 253 6, KG 996 9, GN 224 6, CA 1 7, GH 233 10, GA 241 6, GW 245 9, KH 855 9, CZ 420 9, KI 686 9, ZW 263 9
K: CM 237 8, CI 225 8, KW 965 8, KM 269 9, KE 254 7, CK 682 5, QA 974 7, CC 61 9, KY 1345 7, HR 385 9
L: LA 856 10, LB 961 7, LT 370 5, LR 231 7/8, LY 218 10, LI 423 7, YT 262 6, LS 266 8, LV 371 8, RO 40 9, LU 352 9
M: MG 261 7, MX 52 8, MZ 258 9, MW 265 9, MT 356 8, IM 44 9, MD 373 5, MK 389 9 马其顿, MH 692 9, BD 880 7, MR 222 9,
  AS 1684 7, MV 960 7, US 1 10, MA 212 9, MU 230 7, MN 976 9, MQ 596 10, MS 1664 9, MP 596 10 马里亚那群岛, VI 1340 10,
  ML 223 8, FM 691 9, MY 60 10, MC 377 8, MM 95 6
N: NA 264 9, NI 505 9, ZA 27 9, NR 674 7, AQ 672 9, SS 211 9, NU 683 9, NG 234 11, NP 977 9, NO 47 8, NE 227 6
P: PT 351 9, PW 680 9
R: SE 46 6, CH 41 10, JP 81 11
S: SV 503 7, CX 61 9, SD 249 9, SC 248 6 塞舌尔群岛, SA 966 9, SN 221 7, ST 239 6, PM 508 9, LC 1758 7, SO 252 7,
  SM 378 10, SL 232 6, SH 290 9, SB 677 7, LK 94 7/8, RS 381 9, SK 421 7, SR 597 6, SI 386 7, BL 590 9, SZ 268 7,
  KN 1869 9, MF 1599 9 圣马丁岛, CY 357 6, VC 1784 7
T: TC 1649 9, TK 690 9, TV 688 9, TM 993 6, TR 90 10, TN 216 8, TT 1868 7, TO 676 7, TJ 992 6, TH 66 10, TZ 255 11
W: UZ 998 7, VE 58 7, UG 256 9, VU 678 9, WF 681 9, BN 673 7, GT 502 8, UY 598 7, UA 380 10
X: NC 687 9, GR 30 10, SG 65 8, SY 963 9, NZ 64 8, WS 685 7 西萨摩亚, HU 36 9, ES 34 9
Y: GB 44 10, IL 972 9, IR 98 8, IN 91 10, JO 962 7, AM 374 8, JM 1876 7, VN 84 10, ID 62 10/11/12, IQ 964 8,
  VG 1284 10, IT 39 10, YE 967 6
Z: CF 236 6, ZM 260 9, TD 235 7, GI 350 8, CL 56 7, HK 852 8 中国香港, TW 886 10 中国台湾, MO 853 8 中国澳门, CN 86 11 中国大陆`;

const namesIn = (language: Language): Intl.DisplayNames => new Intl.DisplayNames(language, { type: "region", style: "short" });

function readTable(): CountryCode[] {
  const names = namesIn("zh-CN");
  return [...table.matchAll(/^([A-Z]): ([^:]+)$/gm)].flatMap(([, sort = "", rows = ""]) =>
    rows.split(",").map((row) => {
      const [region = "", key = "", lengths = "", name = names.of(region) ?? region] = row.trim().split(" ");
      return { region, name, key, rules: lengths.split("/").map(Number), sort, value: `${name} +${key}` };
    }),
  );
}

/** All calling codes, in the order of menus. */
export const countryCodeList: readonly CountryCode[] = readTable();

/** What menus show in the member's language, row by row. */
export function countryCodesIn(language: Language): readonly string[] {
  if (language === "zh-CN") return countryCodeList.map(({ value }) => value);
  const names = namesIn(language);
  return countryCodeList.map(({ region, key }) => `${names.of(region)} +${key}`);
}
