import { Vorlix_HomeFunc } from "@/common/wire/account";
import { disk, Vorlix_HomeReq, type Vorlix_HomeRsp } from "@/node/model/logic_model/disk";
import type { RestClient } from "@/node/model/logic_model/endpoint";
import { retryHttpRequest } from "@/node/service/rest/retryHttpRequest";

type Who = { readonly corpid: string; readonly vid?: string };

/** The account and its companies, also while the member still has to choose one. */
export const fetchBrief = (rest: RestClient, who: Who): Promise<Vorlix_HomeRsp> =>
  retryHttpRequest(() => disk.home(rest, new Vorlix_HomeReq({ func: Vorlix_HomeFunc.kGetBriefInfo, ...who })), 3, 300);
