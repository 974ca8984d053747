export { HttpProxyAgent } from 'http-proxy-agent'
export { HttpsProxyAgent } from 'https-proxy-agent'
export { SocksProxyAgent } from 'socks-proxy-agent'
