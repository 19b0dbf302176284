import { expect, test } from "vitest";
import { hideSecrets } from "./hideSecrets";

const hidden = [
  { name: "a field of a record", text: `{vlSkey:'aKey',corpId:'7'}`, want: `{vlSkey:***,corpId:'7'}` },
  { name: "JSON text", text: `[{"code":"123456","vcode":"v9"},true]`, want: `[{"code":***,"vcode":***},true]` },
  { name: "JSON in JSON", text: `{"params":"[{\\"nimbra_pwd\\":\\"a\\"}]"}`, want: `{"params":"[{\\"nimbra_pwd\\":***}]"}` },
  { name: "a password with marks in it", text: `{"password":"a\\"b,c d"}`, want: `{"password":***}` },
  {
    name: "a value cut by the formatter",
    text: `{params:'{"ticket":"abc[sublog...]',x:1}`,
    want: `{params:'{"ticket":***[sublog...]',x:1}`,
  },
  {
    name: "cookie text",
    text: "nimbra_sid=s1; nimbra_uin=12; nimbra_skey=k1",
    want: "nimbra_sid=***; nimbra_uin=12; nimbra_skey=***",
  },
  { name: "a cookie as a pair", text: `{name:'nimbra_sid',value:'s1'}`, want: `{name:'nimbra_sid',value:***}` },
  { name: "a list of cookies", text: `{'set-cookie':['a=b; Path=/'],status:200}`, want: `{'set-cookie':***,status:200}` },
  {
    name: "addresses",
    text: "GET /sse?skey=k%2F1&a=1 http://u:pw@host/?code=77&b",
    want: "GET /sse?skey=***&a=1 http://u:***@host/?code=***&b",
  },
  { name: "what opens a shared file", text: `{share_code:'s1',shareCode:'s2'}`, want: "{share_code:***,shareCode:***}" },
  {
    name: "share codes and signatures in addresses",
    text: "/doc/scrivo/word?docid=w2_1&scode=s1 /disk/s?k=c1 ?url=%2Fs%3Fk%3Dc2&b /a?X-Amz-Signature=f0&b=1 /a?sig=f1",
    want: "/doc/scrivo/word?docid=w2_1&scode=*** /disk/s?k=*** ?url=%2Fs%3Fk%3D***&b /a?X-Amz-Signature=***&b=1 /a?sig=***",
  },
  {
    name: "what opens stored content",
    text: `{uploadFileKey:'a',fileInfoEncryKey:'b'}`,
    want: "{uploadFileKey:***,fileInfoEncryKey:***}",
  },
  {
    name: "no more than the secret when it ends a part of a line",
    text: "skey=k1\0next\0ticket:\0t1\0last",
    want: "skey=***\0next\0ticket:\0***\0last",
  },
  { name: "a record in the next part", text: "cookies:\0{a:'b c'}\0last", want: "cookies:\0***\0last" },
  { name: "headers", text: "Authorization: Basic dTpw next", want: "Authorization: *** next" },
];
test.each(hidden)("hides $name", ({ text, want }) => expect(hideSecrets(text)).toBe(want));

const shown = [
  "LoginManager.loginOut error happen code = -9003 msg = no ticket",
  `{code:'ENOENT',ret:-5004}`,
  `{token:undefined,vlSid:''}`,
  "barcode=1 inside: 2",
  "/board/channel?k=1&design=2",
];
test.each(shown)("leaves %s", (text) => expect(hideSecrets(text)).toBe(text));
